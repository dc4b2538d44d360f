#include "services/providers/study_people.h"

#include <utility>

namespace station {

std::string NameColumn(const std::string& person, const std::string& column,
                       const std::string& name) {
  const std::string user = "U" + person;
  return ", IIF(" + user + ".USERID IS NULL, " + person + "." + column + ", " + user + "." +
         column + ") AS " + name;
}

std::string NameColumns(const std::string& person, const std::string& prefix) {
  constexpr std::pair<const char*, const char*> kParts[] = {{"LASTNAME", "FNAME"},
                                                            {"FIRSTNAME", "GNAME"},
                                                            {"MIDDLENAME", "MNAME"},
                                                            {"NAMEPREFIX", "PREFIX"},
                                                            {"NAMESUFFIX", "SUFFIX"}};
  std::string columns;
  for (const auto& [column, name] : kParts) {
    columns += NameColumn(person, column, prefix + name);
  }
  return columns;
}

std::string JoinPerson(const std::string& person, const std::string& type) {
  return " LEFT JOIN STUDYPLAYERLIST " + person + " ON " + person +
         ".INTERNALSTUDYID = S.INTERNALSTUDYID AND " + person + ".PLAYERTYPE = " + type;
}

std::string JoinUser(const std::string& person) {
  return " LEFT JOIN USERLIST U" + person + " ON U" + person + ".USERID = " + person + ".USERID";
}

}  // namespace station
