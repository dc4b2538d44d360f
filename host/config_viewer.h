#pragma once

#include "foundation/config/config_main.h"

namespace station {

// The configuration of a viewing station: what every station has, with registry settings for each
// user, and what the host itself needs.
class TConfigViewer : public TConfigMain {
 public:
  TConfigViewer();

  // How many calls one service works on at a time.
  IZRInteger ServicePoolConnection{machine_key, "Service poolsize", 200, {1, 10000}};

  // By these the station knows front ends in its process that need no session, such as that of a
  // disc. Where users log in they count only when they are changed.
  IZRString InProcessClientID{machine_key, "InProcess ClientID",
                              "{5E1D7A40-B2F3-4C96-9E08-71A4D3F5C2E6}"};
  IZRString TrustedClientID{machine_key, "Trusted ClientID",
                            "{8A6F1C53-D4B7-4E20-A3C9-5F0B7E9D1A84}"};

  // The web server with the external services for prescriptions and clinical documents; empty if
  // the practice uses none.
  IZRString WebServerLocalBaseURL{machine_key, "WebServer Local Base URL", ""};
  // The names by which those services know their calls and their records.
  IZRString SoapTargetNamespace{machine_key, "SOAP Target Namespace", "http://tempuri.org/"};
  IZRString SoapDataNamespace{machine_key, "SOAP Data Namespace",
                              "http://schemas.datacontract.org/2004/07/"};
};

// From the first call on, this is also what Configuration() returns.
TConfigViewer& ViewerConfiguration();

}  // namespace station
