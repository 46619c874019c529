// stb_image has room for 256 codes in each Huffman table of a JPEG and doesn't ask how many there are.
#pragma once

#include <string_view>

bool jpeg_tables_fit(std::string_view jpeg); // other pictures have none
