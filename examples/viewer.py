#!/usr/bin/env python3
"""A small viewer: finds patients by name, lists their studies and saves a picture of each series.

    viewer.py LIBRARY DATABASE LASTNAME [CENTER WIDTH]

LIBRARY is libVexdra.so. CENTER and WIDTH are the window; without them each image is shown in its
own, with the lines and angles that users have measured. The administrator's password comes from
STATION_PASSWORD.
"""
import pathlib
import sys

from station import Fault, Station


def check(answer):
    error = answer["Result"]
    if error["ErrorCode"]:
        raise Fault(f"Error {error['ErrorCode']} {error['ErrorString']}")
    return answer


def picture(station, session, study, image, window):
    """The image as a JPEG of its own size."""
    request = {"StudyInstanceUID": study, "ImageSOPInstanceUID": image["ImageSOPInstanceUID"],
               "ImageFrameNumber": image["ImageFrameNumber"], "ImageWidth": -1, "ImageHeight": -1,
               "PSSOPInstanceUID": image["PSSOPInstanceUID"],  # what users have changed
               "ShowAnnotations": True}  # and drawn
    if window:
        request.update(WindowCenter=window[0], WindowWidth=window[1],
                       DoCacheImageOutput=True)  # or the window is ignored
        # Measured lines and angles aren't in the picture then. A viewer draws them itself: with
        # GenerateGraphicObjectList they come in MeasureLineInfoList and AngleInfoList.
    answer = check(station.call(session, "ImageRenderService", "GetImage", ImageRequest=request))
    # A viewer would keep the pixels and hand them in with the next window, which is then shown
    # without reading the file again.
    if pixels := answer["CachedImageInfoOut"]:
        station.free(pixels["PixelDataPtr"])
        station.free(pixels["LUTDataPtr"])
    return answer["ImageData"]


def view(station, last_name, window):
    session = station.log_in()
    search = {"StudyQueryInfo": {"PatientName": {"LastName": last_name}}, "NumberOfRecords": 50,
              "SupportAccentInsensitiveSearch": True}  # finds "muller" and "Müller" alike
    found = station.call(session, "PatientAndStudyQueryService",
                         "GetStudiesForUserMatchingCriteria", ARequest=search)
    for study in found["Result"]["StudySourceInfoList"]:
        print(f"{study['PatientName']}: {study['StudyDescription']}")
        uid = study["StudyInstanceUID"]
        # The audit tells who has seen a patient's images.
        tracker = {"InternalStudyID": study["InternalStudyID"]}
        station.call(session, "PatientStudyTrackerService", "AttachStudyTracker",
                     StudyTrackerInfo=tracker)
        sets = check(station.call(session, "ImageQueryService", "GetFrameSetsForExam",
                                  PatientID=study["PatientID"], StudyInstanceUID=uid))
        for frame_set in sets["FrameSetList"]:
            if not frame_set["ThumbnailInfo"]:
                continue  # nothing to see
            image = frame_set["ThumbnailInfo"]["ImageInfo"]
            # Identifiers come from whoever made the image: one with a path must not lead elsewhere.
            file = pathlib.Path(pathlib.Path(image["ImageSOPInstanceUID"] + ".jpg").name)
            file.write_bytes(picture(station, session, uid, image, window))
            series = frame_set["SeriesInfo"]
            print(f"  {series['Modality']} {series['SeriesDescription']}: {file}")
        station.call(session, "PatientStudyTrackerService", "DetachStudyTracker",
                     StudyTrackerInfo=tracker)


def main(library, database, last_name, *window):
    station = Station(library, database)
    try:
        view(station, last_name, tuple(map(float, window)))
    finally:
        station.close()


if __name__ == "__main__":
    if len(sys.argv) not in (4, 6):
        sys.exit(__doc__)
    try:
        main(*sys.argv[1:])
    except Fault as fault:
        sys.exit(str(fault))
