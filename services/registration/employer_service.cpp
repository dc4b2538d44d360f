// Whom patients and the holders of their policies work for, and which city has a postal code.

#include "contract/contact_info_service.h"
#include "contract/employer_info_service.h"
#include "foundation/text.h"
#include "host/exceptions.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "services/base/shown_forms.h"
#include "services/base/table.h"

namespace station {
namespace {

using Keep = TableDefinition::Keep;

const Table<TEmployerInfo> kEmployers{{.name = "EMPLOYER",
                                       .key = "EmployerID",
                                       .cut = {{"EmployerStatus", 1, Keep::End},
                                               {"City", 24, Keep::End},
                                               {"State", 3, Keep::End},
                                               {"ZipCode", 10, Keep::End},
                                               {"Country", 16, Keep::End}}}};

ShownForms employer_forms{TEmployerInfo::Type, "EmployerID"};

class TEmployerInfoService : public TZRSecureRemoteADODataModule, public IEmployerInfoService {
 public:
  TEmployerInfo GetEmployer(int AEmployerID) override {
    Ref<TEmployerInfo> employer =
        ReadOne(*this, kEmployers, {"WHERE T.EMPLOYERID = ?", AEmployerID});
    if (employer) {
      employer_forms.Note(SessionGUID(), *employer);
    } else {
      employer->EmployerID = -1;
    }
    return *employer;
  }

  TEmployerNameArray FindEmployers(const std::string& ASearchCriteria) override {
    return Rows<TEmployerNameArray>(
        *this, {"SELECT EMPLOYERNAME AS NAME, EMPLOYERID AS ID FROM EMPLOYER"
                " WHERE EMPLOYERNAME STARTING WITH ? ORDER BY EMPLOYERNAME COLLATE UNICODE_CI_AI",
                Trim(ASearchCriteria)});
  }

  TDBPostResultInfo UpdateEmployer(const TEmployerInfo& AEmployerInfo) override {
    const TDBPostResultInfo result = WriteScope([&](TDBPostResultInfo&) {
      const Ref<TEmployerInfo> stored = ReadOne(
          *this, kEmployers, {"WHERE T.EMPLOYERID = ? WITH LOCK", AEmployerInfo.EmployerID});
      if (!stored) throw EExceptionMsg("The employer has been deleted.");
      TEmployerInfo employer = AEmployerInfo;
      employer_forms.Update(SessionGUID(), employer, *stored);
      kEmployers.Update(*this, employer);
    });
    if (result.Status == TDBResultStatus::dbrsSuccess) {
      employer_forms.NoteAgain(SessionGUID(), AEmployerInfo);
    }
    return result;
  }

  TDBPostResultInfo AddEmployer(const TEmployerInfo& EmployerInfoIn,
                                TEmployerInfo& EmployerInfoOut) override {
    EmployerInfoOut = EmployerInfoIn;
    kEmployers.CutTexts(EmployerInfoOut);  // the form goes on with what is stored
    return WriteScope([&](TDBPostResultInfo&) {
      EmployerInfoOut.EmployerID = kEmployers.Insert(*this, EmployerInfoIn);
      employer_forms.Note(SessionGUID(), EmployerInfoOut);
    });
  }
};

class TContactInfoService : public TZRSecureRemoteADODataModule, public IContactInfoService {
 public:
  // A code that isn't there is "0".
  TZipCodeRecord GetZipCodeRecord(int ZipCode) override {
    Ref<TZipCodeRecord> found = Row<TZipCodeRecord>(
        *this, {"SELECT ZIP AS ZIPCODESTR, CITY, STATE FROM ZIPCODES WHERE ZIP = ?", ZipCode});
    if (!found) found->ZipCodeStr = std::string("0");
    return *found;
  }
};

const ServiceRegistration<TEmployerInfoService> employers{"EmployerInfoService"};
const ServiceRegistration<TContactInfoService> contacts{"ContactInfoService"};

}  // namespace
}  // namespace station
