"""A day of devices and users, as steps that can be left out one by one."""
import dataclasses
import random
import time

import image
from served import Fault

FIND = """SELECT S.INTERNALSTUDYID, S.INTERNALPATIENTID, S.STUDYINSTANCEUID, G.SERIESINSTANCEUID
  FROM SERIESOBJECTS O JOIN GENERALSERIES G ON G.SERIESINSTANCEUID = O.SERIESINSTANCEUID
  JOIN PATIENTSTUDY S ON S.INTERNALSTUDYID = G.INTERNALSTUDYID
  WHERE O.FILEEXISTS = 'Y' AND O.SOPINSTANCEUID = '%s'"""
RECORDS = "PatientStudySeriesRecordService"
SERIES_TEXTS = ["SeriesDescription", "BodyPartExamined"]
PATIENT_TEXTS = ["Address", "AccountNumber"]
TEXTS = SERIES_TEXTS + PATIENT_TEXTS + ["StudyDescription", "Comments", "ClinicalNotes", "Symptom",
                                        "SuspectedDiagnosis", "ScheduledExamRoom"]
NAMES = ["ADAMS-%d^ANN", "BAKER-%d^BEN", "COOPER-%d^CLARA"]


@dataclasses.dataclass
class Step:
    """What happens at a station (0 or 1, or 2 for both): images come or are sent, or a user changes
    the exam of an image, maybe with that of another one."""
    what: str
    where: int
    image: int = 0
    other: int = 0
    value: int = 0


def make_images(seed, day):
    """What devices make on a day. Nothing of it belongs to another day's patients."""
    dice = random.Random(seed)
    images = []
    for study in range(dice.randint(1, 3)):
        person = dice.randrange(len(NAMES))
        number = "" if dice.random() < .4 else f"A{study}"
        name = NAMES[person] % day
        if dice.random() < .02:
            name = name[1:]  # typed wrongly
        patient_id = "" if dice.random() < .1 else f"P{person}-{day}"
        for series in range(dice.randint(1, 2)):
            for instance in range(dice.randint(1, 2)):
                uid = f"1.2.{day}.{study + 1}"
                images.append({
                    0x00080018: ("UI", f"{uid}.{series + 1}.{instance + 1}"),
                    0x0020000D: ("UI", uid), 0x0020000E: ("UI", f"{uid}.{series + 1}"),
                    0x00080020: ("DA", f"202603{study + 1:02}"), 0x00080030: ("TM", "080000"),
                    0x00080050: ("SH", "" if dice.random() < .1 else number),
                    0x00100010: ("PN", name), 0x00100020: ("LO", patient_id),
                    0x00100030: ("DA", f"19{person + 5}00101")})
    return images


def plan(seed, count, images):
    dice = random.Random(seed)
    steps, waiting, made = [], list(range(images)), []
    while len(steps) < count:
        if waiting and (not made or dice.random() < .35):
            # The next one, mostly, or one of another exam.
            made.append(waiting.pop(0 if dice.random() < .6 else dice.randrange(len(waiting))))
            steps.append(Step("arrive", dice.choice([0, 0, 1, 1, 2]), made[-1]))
        elif dice.random() < .35:
            steps.append(Step("send", dice.randrange(2), value=dice.choice([1, 10])))
        else:
            what = dice.choice(list(USERS))
            where = 2 if what == "delete_study" else dice.randrange(2)
            if where < 2 or dice.random() < .3:
                steps.append(Step(what, where, dice.choice(made), dice.choice(made),
                                  dice.randrange(100)))
    return steps


def arrive(station, texts):
    now = time.gmtime()
    data = image.make({**texts, 0x00080012: ("DA", time.strftime("%Y%m%d", now)),
                       0x00080013: ("TM", time.strftime("%H%M%S", now)),
                       0x00080201: ("SH", "+0000")})
    answer = station.ask("ObjectStorageService", "StoreObject", UserName="", ObjectData=data)
    if answer["Result"]["StoreStatus"] != "ssSuccess":
        raise Fault(answer["Result"]["Message"])


def save_patient(station, study, **values):
    record = station.ask(RECORDS, "GetDetailedPatientRecordFromInternalStudyID",
                         AnInternalStudyID=study["INTERNALSTUDYID"])["Result"]
    record.pop("Studies")
    return station.ask(RECORDS, "SaveAndReturnUpdatedPatientRecord", AUsername="ADMIN",
                       AModifiedPatientRecord={**record, **values})["Result"]["InternalPatientID"]


def save_study(station, study, **values):
    record = station.ask(RECORDS, "GetDetailedStudyRecordWithInternalStudyID",
                         AnInternalStudyID=study["INTERNALSTUDYID"])["Result"]
    record.pop("Series")
    return station.ask(RECORDS, "SaveAndReturnUpdatedStudyRecord",
                       AModifiedStudyRecord={**record, **values})["Result"]


def save_series(station, study, **values):
    record = station.ask(RECORDS, "GetSeriesRecordWithSeriesUID",
                         ASeriesInstanceUID=study["SERIESINSTANCEUID"])["Result"]
    station.ask(RECORDS, "SaveAndReturnUpdatedSeriesRecord",
                AModifiedSeriesRecord={**record, **values})


def rename(station, study, other, value):
    save_patient(station, study, Name={"LastName": f"NEW-{value}", "FirstName": "ANN"})


def rename_whole(station, study, other, value):
    save_patient(station, study, Name={"LastName": f"DOE-{value}", "FirstName": "JOHN",
                                       "NamePrefix": "DR", "NameSuffix": "JR"})


def give_new_id(station, study, other, value):
    save_patient(station, study, PatientID=f"N{value}")


def correct_number(station, study, other, value):
    save_study(station, study, AccessionNumber=f"B{value}")


def correct_time(station, study, other, value):
    save_study(station, study, StudyDateTime=46090 + int(value.split("-")[0]) / 24)


def correct(station, study, other, value):
    """One of the texts, or empties it."""
    column, text = TEXTS[int(value[0])], value if value[1] > "2" else ""
    if column in SERIES_TEXTS:
        save_series(station, study, **{column: text})
    elif column in PATIENT_TEXTS:
        save_patient(station, study, **{column: text})
    else:
        save_study(station, study, **{column: text})


def refer(station, study, other, value):
    save_study(station, study, ReferringPhysician={"LastName": f"GREY-{value}"})


def give_to_other(station, study, other, value):
    save_study(station, study, InternalPatientID=other["INTERNALPATIENTID"])


def give_to_new(station, study, other, value):
    patient = save_patient(station, study, InternalPatientID=-1, PatientID=f"R{value}",
                           PatientTimeStamp=0,
                           Name={"LastName": f"RIGHT-{value}", "FirstName": "EVE"})
    save_study(station, study, InternalPatientID=patient)


def merge_patients(station, study, other, value):
    answer = station.ask(RECORDS, "MergePatientRecords", AUsername="ADMIN",
                         AMergeFromPatientInternalID=study["INTERNALPATIENTID"],
                         AMergeToPatientInternalID=other["INTERNALPATIENTID"])["Result"]
    if answer["Status"] != "dbrsSuccess":
        raise Fault(answer["ErrorMessage"])


def merge_studies(station, study, other, value):
    station.ask("PatientMergeService", "MergeTwoStudies", MergeInfo={
        "OldStudyInstanceUID": study["STUDYINSTANCEUID"],
        "NewStudyInstanceUID": other["STUDYINSTANCEUID"], "UserName": "ADMIN"})


def merge_with_order(station, study, other, value):
    order = save_study(station, other, InternalStudyID=-1, StudyInstanceUID="",
                       AccessionNumber=f"O{value}", Status="ORDERED")
    pair = [study, {"STUDYINSTANCEUID": order["StudyInstanceUID"]}]
    merge_studies(station, *(pair if value[0] > "4" else reversed(pair)), value)


def move_series(station, study, other, value):
    save_series(station, study, InternalStudyID=other["INTERNALSTUDYID"])


def delete_study(station, study, other, value):
    station.ask(RECORDS, "DeleteStudyRecord", AnInternalStudyID=study["INTERNALSTUDYID"],
                AUserName="ADMIN")


USERS = {each.__name__: each for each in [
    rename, rename_whole, give_new_id, correct_number, correct_time, correct, refer, give_to_other,
    give_to_new, merge_patients, merge_studies, merge_with_order, move_series, delete_study]}
NEED_TWO = {"give_to_other": "INTERNALPATIENTID", "merge_patients": "INTERNALPATIENTID",
            "merge_studies": "INTERNALSTUDYID", "move_series": "INTERNALSTUDYID"}


def perform(station, step, images, day):
    """Raises a Fault if the station refuses it, or doesn't have what it is about."""
    if step.what == "send":
        return station.send(step.value)
    if step.what == "arrive":
        return arrive(station, images[step.image])
    found = [station.rows(FIND % images[each][0x00080018][1]) for each in (step.image, step.other)]
    if not all(found):
        raise Fault("An image isn't there")
    (study,), (other,) = found
    key = NEED_TWO.get(step.what)
    if key and study[key] == other[key]:
        raise Fault("Both are the same")
    USERS[step.what](station, study, other, f"{step.value}-{day}")
