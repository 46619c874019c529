# Writes OUT, which names a symbol after the content of HEADERS. The program defines it and overlay libraries ask for it,
# so that one compiled with other headers doesn't load.
set(sums)
foreach(header ${HEADERS})
  file(SHA256 ${header} sum)
  string(APPEND sums ${sum})
endforeach()
string(SHA256 all "${sums}")
string(SUBSTRING ${all} 0 8 id)
file(CONFIGURE OUTPUT ${OUT} CONTENT "#define OVERLAY_INTERFACE overlay_interface_${id}\n")
