#pragma once

#include <memory>
#include <string>

#include "foundation/config/connection_settings.h"

namespace station {

class ConfigSource;
class TConfigModule;
class TZRThreadTimer;
struct ConfigStorage;
struct TConfigArchiving;
struct TConfigCompression;
struct TConfigDicom;
class TConfigDrawing;
struct TConfigHelp;
struct TConfigMDIntouch;
struct TConfigPlugin;
class TConfigPrinting;
struct TConfigScanning;
struct TConfigSystem;

// Every setting of the station, in ten sections. Each section has a header of its own, so
// `Configuration().System().PasswordLength.GetValue()` needs system_settings.h as well.
//
// Settings that lie in the registry are there from the beginning and write through at once.
// Those of the CONFIG table read as their defaults until OpenConfig has fetched the table.
class TConfigMain : public ConnectionSettings {
 public:
  // On the registry of this installation.
  TConfigMain();
  virtual ~TConfigMain();

  // Fetches the CONFIG table on behalf of the user, and from then on again every 30 minutes. A
  // failure is logged and travels on. Does nothing when the configuration is open.
  void OpenConfig(std::unique_ptr<ConfigSource> source, std::string user_name);

  // Sends changed settings to the database and fetches the table anew. Failures are logged, and
  // what could not be sent is kept for the next time.
  void Refresh();
  void ApplyUpdates();

  // Sends changed settings, then lets go of the database.
  void CloseConfig();

  TConfigSystem& System() { return *system_; }
  TConfigDicom& Dicom() { return *dicom_; }
  TConfigMDIntouch& MDIntouch() { return *md_intouch_; }
  TConfigCompression& Compression() { return *compression_; }
  TConfigDrawing& Drawing() { return *drawing_; }
  TConfigArchiving& Archiving() { return *archiving_; }
  TConfigPrinting& Printing() { return *printing_; }
  TConfigScanning& Scanning() { return *scanning_; }
  TConfigPlugin& Plugin() { return *plugin_; }
  TConfigHelp& Help() { return *help_; }

  // The CONFIG table, for rows that no section names.
  TConfigModule& Module();

 protected:
  // With keys of the descendant's choice (config_storage.h).
  explicit TConfigMain(std::unique_ptr<ConfigStorage> storage);

 private:
  std::unique_ptr<ConfigStorage> storage_;
  std::unique_ptr<TConfigSystem> system_;
  std::unique_ptr<TConfigDicom> dicom_;
  std::unique_ptr<TConfigMDIntouch> md_intouch_;
  std::unique_ptr<TConfigCompression> compression_;
  std::unique_ptr<TConfigDrawing> drawing_;
  std::unique_ptr<TConfigArchiving> archiving_;
  std::unique_ptr<TConfigPrinting> printing_;
  std::unique_ptr<TConfigScanning> scanning_;
  std::unique_ptr<TConfigPlugin> plugin_;
  std::unique_ptr<TConfigHelp> help_;
  std::unique_ptr<TZRThreadTimer> refresh_timer_;
};

// The configuration of this process. The host sets its own when it is loaded; a program without
// a host has a plain TConfigMain.
TConfigMain& Configuration();
void SetConfiguration(std::unique_ptr<TConfigMain> replacement);

}  // namespace station
