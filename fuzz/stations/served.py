"""Stations in processes of their own, which reach each other by TCP and do nothing unasked."""
import multiprocessing
import os
import pathlib
import shutil
import signal
import socket
import socketserver
import struct
import subprocess
import sys
import time

ROOT = pathlib.Path(__file__).resolve().parent.parent.parent
sys.path.insert(0, str(ROOT / "examples"))
from lists import RowReader, params
from station import Fault, Station

DONE, FAILED = 2, -1


def receive(connection, size):
    data = b""
    while len(data) < size:
        piece = connection.recv(min(size - len(data), 1 << 20))
        if not piece:
            raise EOFError
        data += piece
    return data


def receive_message(connection):
    return receive(connection, struct.unpack(">I", receive(connection, 4))[0])


def send_message(connection, message):
    connection.sendall(struct.pack(">I", len(message)) + message)


def serve(library, database, listener, zone):
    signal.signal(signal.SIGTERM, signal.SIG_DFL)
    os.environ["TZ"] = zone
    time.tzset()
    station = Station(library, database, has_users=False)
    station.library.DLLSetLogFile(f"{database}.log\0".encode("utf-16-le"))

    class Caller(socketserver.BaseRequestHandler):
        def handle(self):
            try:
                while True:
                    send_message(self.request, station.exchange(receive_message(self.request)))
            except (EOFError, ConnectionError):
                pass

    server = socketserver.ThreadingTCPServer(None, Caller, bind_and_activate=False)
    server.daemon_threads = True
    server.socket = listener
    server.serve_forever()


class ServedStation(Station):
    def __init__(self, title, folder, zone):
        self.title, self.folder, self.zone = title, folder, zone
        self.listener = socket.create_server(("127.0.0.1", 0))
        self.url = "127.0.0.1:%d" % self.listener.getsockname()[1]
        self.process = self.connection = None

    def start(self, library, template, peers):
        """On a database of its own, with copies for the peers."""
        (self.folder / "volume").mkdir(parents=True)
        database = self.folder / "station.fdb"
        shutil.copyfile(template, database)
        setup = [f"INSERT INTO VOLUMES (VOLUMEID, BASEPATH) VALUES ('V1', '{self.folder}/volume')",
                 "UPDATE OR INSERT INTO CONFIG (USERNAME, ITEM, STRVALUE)"
                 f" VALUES ('SYSTEM', 'DICOM AE Title', '{self.title}') MATCHING (USERNAME, ITEM)"]
        for key, peer in enumerate(peers, 7):
            setup += ["INSERT INTO SERVICELIST"
                      " (SERVICEID, USEREPLICATION, SERVICENAME, AETITLE, URL)"
                      f" VALUES ({key}, 'Y', '{peer.title}', '{peer.title}', '{peer.url}')",
                      f"INSERT INTO SENDSERVICE (SERVICEID) VALUES ({key})",
                      f"INSERT INTO RECEIVESERVICE (SERVICEID) VALUES ({key})"]
        subprocess.run(["isql-fb", "-bail", "-user", "SYSDBA", database], check=True, text=True,
                       input=";\n".join(setup) + ";\n", stdout=subprocess.DEVNULL)
        self.process = multiprocessing.get_context("fork").Process(
            target=serve, args=(library, database, self.listener, self.zone), daemon=True)
        self.process.start()
        self.connection = socket.create_connection(self.listener.getsockname())

    def stop(self):
        for end in (self.connection, self.listener):
            if end:
                end.close()
        if self.process:
            self.process.kill()
            self.process.join()

    def exchange(self, message):
        send_message(self.connection, message)
        return receive_message(self.connection)

    def ask(self, service, operation, **values):
        return self.call(None, service, operation, **values)

    def rows(self, sql):
        # One of the lists that answer the caller's own query.
        answer = self.ask("ColorMappingProviderService", "AS_GetRecords", Count=-1, Options=0,
                          ProviderName="ColorPaletteDisplayProvider", CommandText=sql,
                          Params=params({}), OwnerData=b"")
        return list(RowReader(answer["Result"], 0).rows())

    def send(self, studies):
        """Sends what waits of so many studies, in the order of the station's own task. Returns
        whether there was anything."""
        queue = lambda operation, **values: self.ask("ReplicationService", operation, **values)
        waiting = queue("FetchStudies", MaxNumberOfStudies=studies, MaxNumberOfObjects=100)
        for study in waiting["Result"]:
            entry = {"StudyInstanceUID": study["StudyInstanceUID"], "ServiceID": study["ServiceID"]}
            uids = {is_object: [each["SOPInstanceUID"] for each in study["ObjectInfos"]
                                if bool(each["SeriesInstanceUID"]) == is_object]
                    for is_object in (False, True)}
            for each in uids.values():
                queue("SetThreadID", SOPInstanceUIDList=each, ThreadID=1, **entry)
            sent, failed = self.deliver(study, uids[False])
            if uids[True]:
                sent, failed = self.deliver(study, uids[True], failed)
                again = self.deliver(study, uids[False], failed)
                sent, failed = sent + again[0], failed + again[1]
            queue("SetReplicationStatus", Status=FAILED if failed else DONE, Warning=False,
                  SucceedSOPList=sent, FailedSOPList=failed, SkipSOPList=[], **entry)
        queue("ProcessReplicationQueue", MaxRecordsToProcess=100)
        return bool(waiting["Result"])

    def deliver(self, study, uids, gives_up=()):
        sent, failed = [], []
        for uid in uids:
            try:
                is_sent = not gives_up and self.ask(
                    "ReplicationService", "ReplicateObject", UserName="",
                    StudyInstanceUID=study["StudyInstanceUID"], SOPInstanceUID=uid,
                    Priority=study["Priority"], SrcAETitle=self.title, DestAETitle=study["AETitle"],
                    URL=study["DestinationURL"], BurnPS=False, CustomScript="")["Result"]
            except Fault:
                is_sent = False
            (sent if is_sent else failed).append(uid)
        return sent, failed
