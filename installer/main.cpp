#include <cstdio>
#include <filesystem>

// Installs the station from the disc that the program lies on, and starts its front end.
int main() {
  const std::filesystem::path disc = std::filesystem::read_symlink("/proc/self/exe").parent_path();
  for (const auto& entry : std::filesystem::directory_iterator(disc)) {
    if (entry.path().extension() == ".cab") {
      std::fprintf(stderr, "viewer: this version can't unpack %s yet\n", entry.path().c_str());
      return 1;
    }
  }
  std::fprintf(stderr, "viewer: no station archive (*.cab) in %s\n", disc.c_str());
  return 1;
}
