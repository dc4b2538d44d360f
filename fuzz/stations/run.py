#!/usr/bin/env python3
"""Lets two stations that keep copies for each other live through days of random corrections, and
tells where they differ in the end.

    fuzz/stations/run.py [--days N] [--steps N] [--seed N] [--calm] [--shrink]

A seed makes the same day again. On a calm day, both stations hear of each step before the next
one; a third station then does alone what the two do together, and has to end as they do. With
--shrink, a day that fails is repeated with fewer and fewer steps, and what is left is shown.
"""
import argparse
import contextlib
import os
import pathlib
import signal
import subprocess
import sys
import tempfile

import day
from served import ROOT, Fault, ServedStation

# Of Debian's package libfaketime. It runs the stations' clocks a hundred times as fast: what is
# made within a second counts as made at once. Without it, nothing on a day is newer than the rest.
CLOCK = "/usr/lib/x86_64-linux-gnu/faketime/libfaketimeMT.so.1"

# Who came under somebody else's ID has a makeshift one, which is another one at each station.
STORED = """SELECT O.SOPINSTANCEUID, S.STUDYINSTANCEUID, G.SERIESINSTANCEUID, S.ACCESSIONNUMBER,
  S.STUDYID, S.REQPROCEDUREID, S.STUDYDESCRIPTION, S.SCHEDULEDEXAMROOM, L.LASTNAME,
  CAST(S.COMMENTS AS VARCHAR(999)) AS COMMENTS, CAST(S.CLINICALNOTES AS VARCHAR(999)) AS NOTES,
  CAST(S.SYMPTOM AS VARCHAR(999)) AS SYMPTOM, G.SERIESDESCRIPTION, G.BODYPARTEXAMINED,
  CAST(S.SUSPECTEDDIAGNOSIS AS VARCHAR(999)) AS SUSPECTEDDIAGNOSIS,
  S.STUDYDATETIME, S.UTCOFFSET, P.ADDRESS, P.ACCOUNTNUMBER, P.FAMILYNAME, P.GIVENNAME,
  P.NAMEPREFIX, P.NAMESUFFIX, P.BIRTHDATE,
  COALESCE(A.PATIENTID, P.PATIENTID) AS PATIENTID,
  COALESCE(A.ISSUEROFPATIENTID, P.ISSUEROFPATIENTID) AS ISSUEROFPATIENTID
  FROM SERIESOBJECTS O JOIN GENERALSERIES G ON G.SERIESINSTANCEUID = O.SERIESINSTANCEUID
  JOIN PATIENTSTUDY S ON S.INTERNALSTUDYID = G.INTERNALSTUDYID
  JOIN PATIENTMODULE P ON P.INTERNALPATIENTID = S.INTERNALPATIENTID
  LEFT JOIN STUDYPLAYERLIST L ON L.INTERNALSTUDYID = S.INTERNALSTUDYID AND L.PLAYERTYPE = 1
  LEFT JOIN ARRIVED_PATIENTID(P.INTERNALPATIENTID) A ON 1 = 1
  WHERE O.FILEEXISTS = 'Y' AND O.SOPINSTANCEUID STARTING WITH '1.2.%d.' ORDER BY 1"""


class Practice:
    """The stations, on databases that they keep from day to day."""

    def __init__(self, library, folder, is_calm):
        self.is_calm, self.day = is_calm, 0
        template = folder / "template.fdb"
        subprocess.run([library.parent / "create_database", template], check=True,
                       env={**os.environ, "STATION_PASSWORD": "Admin-1234"},
                       stdout=subprocess.DEVNULL)
        self.pair = [ServedStation("NORTH", folder / "NORTH", "America/New_York"),
                     ServedStation("SOUTH", folder / "SOUTH", "Asia/Kolkata")]
        self.alone = [ServedStation("ALONE", folder / "ALONE", "UTC")] if is_calm else []
        for station in self.pair + self.alone:
            peers = [peer for peer in self.pair if station in self.pair and peer is not station]
            station.start(library, template, peers)

    def close(self):
        for station in self.pair + self.alone:
            station.stop()

    def settle(self):
        return any(not any([station.send(10) for station in self.pair]) for _ in range(20))

    def live(self, seed, steps, tell=lambda *_: None):
        """Returns where the stations differ after these steps."""
        self.day += 1
        images = day.make_images(seed, self.day)
        for step in steps:
            self.take(step, images, tell)
            if self.is_calm:
                self.settle()
        faults = [] if self.settle() else ["They never come to an end"]
        stations = self.pair + self.alone
        stored = [{row.pop("SOPINSTANCEUID"): row for row in station.rows(STORED % self.day)}
                  for station in stations]
        for uid in sorted(set().union(*stored)):
            for station, rows in zip(stations, stored):
                tell(station.title, uid, *rows.get(uid, {}).values())
            for station, rows in zip(stations[1:], stored[1:]):
                faults += compare(uid, stored[0].get(uid), rows.get(uid), station.title)
        # One station may have deleted what was on its way to the other one.
        was_deleted = any(step.what == "delete_study" for step in steps)
        return [fault for fault in faults if not (was_deleted and "missing" in fault)]

    def take(self, step, images, tell):
        doing = self.pair if step.where == 2 else [self.pair[step.where]]
        for station in doing + (self.alone if step.what != "send" else []):
            try:
                day.perform(station, step, images, self.day)
                tell(station.title, step)
            except Fault as refusal:
                tell(station.title, step, refusal)
                if step.where < 2:
                    return


def compare(uid, here, there, title):
    if not here or not there:
        return [f"{uid} missing at {title if here else 'NORTH'}"]
    # Numbers and issuers that a station makes where none came.
    is_made = lambda value: isinstance(value, str) and (value.isdigit() or value[:8] == "STATION-")
    return [f"{uid} {column} {value} is {there[column]} at {title}"
            for column, value in here.items() if value != there[column]
            and not (title == "ALONE" and is_made(value) and is_made(there[column]))]


def shrink(steps, fails):
    """Leaves out what isn't needed to fail, larger pieces first."""
    size = len(steps) // 2
    while size:
        start = 0
        while start < len(steps):
            fewer = steps[:start] + steps[start + size:]
            if fails(fewer):
                steps = fewer
            else:
                start += size
        size //= 2
    return steps


def main():
    parser = argparse.ArgumentParser(usage=__doc__)
    for name, default in [("--days", 20), ("--steps", 12), ("--seed", 1)]:
        parser.add_argument(name, type=int, default=default)
    for name in ["--calm", "--shrink"]:
        parser.add_argument(name, action="store_true")
    parser.add_argument("--library", type=pathlib.Path,
                        default=ROOT / "build/release/bin/libVexdra.so")
    chosen = parser.parse_args()
    if "LD_PRELOAD" not in os.environ and os.path.exists(CLOCK):
        os.environ.update(LD_PRELOAD=CLOCK, FAKETIME="+0 x100", DONT_FAKE_MONOTONIC="1", TZ="UTC")
        os.execv(sys.executable, [sys.executable] + sys.argv)
    signal.signal(signal.SIGTERM, lambda *_: sys.exit(1))  # which stops the stations
    has_failed = False
    with contextlib.ExitStack() as stack:
        folder = pathlib.Path(stack.enter_context(tempfile.TemporaryDirectory(prefix="stations")))
        os.environ["STATION_REGISTRY"] = str(folder / "registry")
        practice = stack.enter_context(
            contextlib.closing(Practice(chosen.library, folder, chosen.calm)))
        for seed in range(chosen.seed, chosen.seed + chosen.days):
            steps = day.plan(seed, chosen.steps, len(day.make_images(seed, 0)))
            faults = practice.live(seed, steps)
            print(f"Day {seed}", *faults, sep="\n  ", flush=True)
            has_failed |= bool(faults)
            if faults and chosen.shrink:
                kind = faults[0].split()[1]
                steps = shrink(steps, lambda fewer: any(
                    fault.split()[1] == kind for fault in practice.live(seed, fewer)))
                practice.live(seed, steps, print)
    sys.exit(has_failed)


if __name__ == "__main__":
    main()
