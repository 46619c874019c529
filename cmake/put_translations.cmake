# Copies the translations of the folder FROM into TO. The list LIST says what an earlier game left there; files of others
# stay.
if(EXISTS ${LIST})
  file(STRINGS ${LIST} earlier)
  foreach(file ${earlier})
    file(REMOVE ${TO}/${file})
  endforeach()
endif()
file(GLOB files RELATIVE ${FROM} ${FROM}/*.toml)
foreach(file ${files})
  file(COPY ${FROM}/${file} DESTINATION ${TO})
endforeach()
list(JOIN files "\n" files)
file(WRITE ${LIST} "${files}\n")
