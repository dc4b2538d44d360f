#pragma once

#include "dicom/attribute.h"

namespace station {

struct TZRVisitAttribute : TDicomInfo {
  using TDicomInfo::TDicomInfo;

  Text AdmissionID{this, {0x0038, 0x0010}};
  Text AdmittingDate{this, {0x0038, 0x0020}};
  Text AdmittingTime{this, {0x0038, 0x0021}};
  Text VisitComments{this, {0x0038, 0x4000}};
  Text RouteOfAdmissions{this, {0x0038, 0x0016}};
  Text AmbulatoryStatus{this,
                        {0x3135, 0x1010},
                        {.optional = true, .creator = "TolVane Ambulatory Status Identifier"}};

  void CopyDBAttribute(const TZRVisitAttribute& source) {
    AdmissionID = source.AdmissionID;
    AdmittingDate = source.AdmittingDate;
    AdmittingTime = source.AdmittingTime;
    VisitComments = source.VisitComments;
    RouteOfAdmissions = source.RouteOfAdmissions;
    AmbulatoryStatus = source.AmbulatoryStatus;
  }
};

}  // namespace station
