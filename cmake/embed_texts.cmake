# cmake -DOUTPUT=x.cpp -DNAME=SchemaFiles -DFILES="a.sql|b.sql" -P embed_texts.cmake
# Writes the files into a source that defines  std::span<const EmbeddedText> NAME().
set(entries "")
string(REPLACE "|" ";" files "${FILES}")
foreach(file IN LISTS files)
  cmake_path(GET file FILENAME name)
  file(READ "${file}" text)
  string(APPEND entries "    {\"${name}\", R\"~~(${text})~~\"},\n")
endforeach()
file(WRITE "${OUTPUT}" "#include \"platform/embedded_text.h\"

namespace station {

std::span<const EmbeddedText> ${NAME}() {
  static constexpr EmbeddedText texts[] = {
${entries}  };
  return texts;
}

}  // namespace station
")
