#!/usr/bin/env python3
"""Copies studies for a patient's disc: writes their images and signed reports into a new folder.

    copy_studies.py LIBRARY DATABASE FOLDER STUDY…

LIBRARY is libVexdra.so, and each STUDY a Study Instance UID. The administrator's password comes from
STATION_PASSWORD.
"""
import pathlib
import sys

from lists import read_list
from station import Fault, Station

# Drafts, dictations and letters between colleagues stay here.
OPTIONS = {"BURNIMAGES": "Y", "BURNPRESENTATIONSTATES": "Y", "BURNSIGNEDDIAGSR": "Y"}


def read_object(station, session, modality, uid):
    """With what users have corrected since it came. Reports come as pages, which every machine shows."""
    operations = ["GetVODederoObjectInBackground"] if modality == "SR" else []
    for operation in [*operations, "GetObjectByEnhancedDescriptor"]:
        if data := station.call(session, "ObjectStorageService", operation,
                                ObjectDescription={"SOPInstanceUID": uid})["Result"]:
            return data
    raise Fault(f"The file of {uid} can't be read")


def list_objects(station, session, study, **options):
    return read_list(station, session, "QuennicProviderService", "CDStreamerStudyProvider",
                     INPUTSTUDYUID=study, **options)


def note_copy(station, session, study):
    """The audit tells who has seen a patient's images, and so has whoever gets the disc."""
    record = station.call(session, "PatientStudySeriesRecordService",
                          "GetDetailedStudyRecordWithStudyUID", AStudyInstanceUID=study)["Result"]
    for operation in ["AttachStudyTracker", "DetachStudyTracker"]:
        station.call(session, "PatientStudyTrackerService", operation,
                     StudyTrackerInfo={"InternalStudyID": record["InternalStudyID"]})


def copy_study(station, session, study, folder):
    """Returns whether there is anything to copy."""
    objects = list_objects(station, session, study, **OPTIONS)
    # Of studies that are read together, one has the reports.
    group = station.call(session, "StudyGroupService", "GetStudyGroupRecords",
                         StudyInstanceUID=study)["StudyGroupRecords"]
    for other in group or []:
        if other["PrimaryStudy"] and other["StudyInstanceUID"] != study:
            objects += list_objects(station, session, other["StudyInstanceUID"], BURNSIGNEDDIAGSR="Y")
    for item in objects:
        uid = item["SOPINSTANCEUID"]
        # Identifiers come from whoever made the object: one with a path must not lead elsewhere.
        file = folder / pathlib.Path(uid + ".dcm").name
        file.write_bytes(read_object(station, session, item["MODALITY"], uid))
    if objects:
        note_copy(station, session, study)
    print(f"{study}: {len(objects)} files")
    return bool(objects)


def main(library, database, folder, *studies):
    folder = pathlib.Path(folder)
    folder.mkdir(mode=0o700)
    station = Station(library, database)
    try:
        session = station.log_in()
        # One that waits for its images or for a signature keeps none of the others off the disc.
        empty = [study for study in studies if not copy_study(station, session, study, folder)]
        if empty:
            raise Fault("The station has no image or signed report of " + ", ".join(empty))
    finally:
        station.close()


if __name__ == "__main__":
    if len(sys.argv) < 5:
        sys.exit(__doc__)
    try:
        main(*sys.argv[1:])
    except (Fault, OSError) as fault:
        sys.exit(str(fault))
