// A page of 1,000 rows of a study search as it travels, beside a plain copy of its bytes and one of
// its records, whose memory reading must fill as well.

#include <benchmark/benchmark.h>

#include <cstring>

#include "contract/tessarondelrodltypes.h"
#include "platform/rpc/value_reader.h"
#include "platform/rpc/value_writer.h"

namespace station {
namespace {

constexpr Member kPage{"Page", ValueKind::RecordList, false, 0, &TStudySourceInfo::Type};

void FillRow(TStudySourceInfo& row, int number) {
  const std::string digits = std::to_string(100000 + number);
  row.StudyInstanceUID = "1.2.840.113619.2.55.3.604688119.971.1709290841." + digits;
  row.PrimaryStudyInstanceUID = row.StudyInstanceUID;
  row.PatientID = row.AccessionNumber = row.StudyID = row.VisitNumber = digits;
  row.PrimaryStudyAccessionNumber = row.AccountNumber = digits;
  row.IssuerOfPatientID = "MAIN CAMPUS";
  row.PatientName = "CARRINGTON^MARGARET^A";
  row.RefPhyName = "ABERNATHY^JOHN";
  row.ReadPhyName = row.PerPhyName = "LINDQVIST^ANNA";
  row.PerTechName = "SMITH^T";
  row.StudyDescription = row.Description = "CT THORAX/ABDOMEN W CONTRAST";
  row.InstitutionName = row.ReferringFacility = row.ReadingFacility = "Northside Medical Center";
  row.Address = "1200 Harbour Street";
  row.Modalities = row.ScheduledModality = row.PrimaryStudyModalities = "CT";
  row.BodyParts = row.ScheduledBodyPartExamined = "CHEST";
  row.Sex = "F";
  row.Status = "Preliminary";
  row.PriorityStr = "Routine";
  row.HomePhone = row.CellPhone = "555-0100";
  row.ProcedureCode = row.StudyTypeCode = "71260";
  row.State = "Oregon";
  row.Country = "USA";
  row.Language = "English";
  row.SSN = "000-00-0000";
}

TStudySourceInfoList Page() {
  TStudySourceInfoList page;
  for (int i = 0; i < 1000; ++i) FillRow(page.Add(), i);
  return page;
}

void WritePage(benchmark::State& state) {
  const TStudySourceInfoList page = Page();
  std::size_t size = 0;
  LocalBuffer message;
  for (auto _ : state) {
    message.Truncate(0);
    ValueWriter(message).Write(kPage, &page);
    size = message.size();
  }
  state.SetBytesProcessed(state.iterations() * size);
}
BENCHMARK(WritePage);

void ReadPage(benchmark::State& state) {
  const TStudySourceInfoList page = Page();
  LocalBuffer message;
  ValueWriter(message).Write(kPage, &page);
  for (auto _ : state) {
    TStudySourceInfoList read;
    ValueReader({message.data(), message.size()}).Read(kPage, &read);
    benchmark::DoNotOptimize(read);
  }
  state.SetBytesProcessed(state.iterations() * message.size());
}
BENCHMARK(ReadPage);

void CopyRecords(benchmark::State& state) {
  const TStudySourceInfoList page = Page();
  for (auto _ : state) {
    TStudySourceInfoList copy = page;
    benchmark::DoNotOptimize(copy);
  }
}
BENCHMARK(CopyRecords);

void CopyBytes(benchmark::State& state) {
  const TStudySourceInfoList page = Page();
  LocalBuffer message;
  ValueWriter(message).Write(kPage, &page);
  std::vector<std::byte> copy(message.size());
  for (auto _ : state) {
    std::memcpy(copy.data(), message.data(), message.size());
    benchmark::ClobberMemory();
  }
  state.SetBytesProcessed(state.iterations() * message.size());
}
BENCHMARK(CopyBytes);

}  // namespace
}  // namespace station
