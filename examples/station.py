"""A client of libVexdra.so in plain Python.

    station = Station("libVexdra.so", "station.fdb")
    session = station.log_in()
    answer = station.call(session, "Service", "Operation", Parameter=value)
    station.close()

Records are dictionaries, absent values None, enumerations the names of their values, dates days
since 1899-12-30, and amounts of money ten-thousandths: 1250000 is 125.00. "@class" names a record
that descends from the declared one. contract/README.md tells what a message looks like.
"""
import ctypes
import os
import pathlib
import platform
import struct
import sys
import uuid

CONTRACT = pathlib.Path(__file__).resolve().parent.parent / "contract"
sys.path.insert(0, str(CONTRACT))
import definitions
from definitions import Enumeration, Record

FILES = [file for file in definitions.load(CONTRACT / "idl") if not file.soap]
SERVICES = {service.name: service for file in FILES for service in file.services}
RECORDS = {record.name: record for file in FILES for record in file.records}

# Calls without a session. Where nobody logs in, this opens every service.
FRONT_END = "5E1D7A40-B2F3-4C96-9E08-71A4D3F5C2E6"

NUMBERS = {"int": "<i", "bool": "<i", "int64": "<q", "currency": "<q", "double": "<d",
           "datetime": "<d"}
VARIANTS = {int: (3, "int"), float: (5, "double"), bool: (11, "bool"), str: (258, "text")}


class Fault(Exception):
    """A call that the station refused, or could not do."""


def name(text):
    return struct.pack("<i", len(text.encode())) + text.encode()


def write(kind, value):
    if isinstance(kind, Enumeration):
        return struct.pack("<i", kind.values.index(value) if value else 0)
    if kind in NUMBERS:
        return struct.pack(NUMBERS[kind], value or 0)
    if kind == "ansitext":
        return name(value or "")
    if kind == "text":
        units = (value or "").encode("utf-16-le")
        return struct.pack("<i", len(units) // 2) + units
    if kind == "variant":
        code, inner = VARIANTS.get(type(value), (0, None))
        return struct.pack("<i", code) + (write(inner, value) if inner else b"")
    if value is None:
        return b"\0"
    if kind == "binary":
        return b"\1" + struct.pack("<i", len(value)) + value
    if isinstance(kind, Record):
        kind = RECORDS[value.get("@class", kind.name)]
        members = kind.members()
        if unknown := set(value) - {member.name for member in members} - {"@class"}:
            raise TypeError(f"{kind.name} has no {', '.join(unknown)}")
        return b"\1" + name(kind.name) + b"".join(write(m.type, value.get(m.name)) for m in members)
    return b"\1" + struct.pack("<i", len(value)) + b"".join(write(kind.element, e) for e in value)


class Reader:
    def __init__(self, message, position):
        self.message, self.position = message, position

    def take(self, size):
        self.position += size
        return self.message[self.position - size:self.position]

    def number(self, form="<i"):
        return struct.unpack(form, self.take(struct.calcsize(form)))[0]

    def name(self):
        return self.take(self.number()).decode()

    def read(self, kind):
        if isinstance(kind, Enumeration):
            value = self.number()
            return kind.values[value] if 0 <= value < len(kind.values) else value
        if kind in NUMBERS:
            value = self.number(NUMBERS[kind])
            return bool(value) if kind == "bool" else value
        if kind == "ansitext":
            return self.name()
        if kind == "text":
            return self.take(2 * self.number()).decode("utf-16-le")
        if kind == "variant":
            inner = dict(VARIANTS.values()).get(self.number())
            return self.read(inner) if inner else None
        if self.take(1) == b"\0":
            return None
        if kind == "binary":
            return self.take(self.number())
        if isinstance(kind, Record):
            record = RECORDS[self.name()]
            descendant = {} if record is kind else {"@class": record.name}
            return descendant | {m.name: self.read(m.type) for m in record.members()}
        return [self.read(kind.element) for _ in range(self.number())]


def find_operation(service, operation):
    found = SERVICES.get(service)
    while found:
        for candidate in found.operations:
            if candidate.name == operation:
                return candidate
        found = found.base
    raise Fault(f"There is no {service}.{operation}")


class Station:
    def __init__(self, library, database, has_users=True):
        """Without users, every call may do everything, and nothing goes on between calls."""
        self.library = ctypes.CDLL(str(library))
        pointer, size = ctypes.c_void_p, ctypes.c_size_t
        for function, result, *parameters in [
                ("LocalAlloc", pointer, ctypes.c_uint32, size), ("LocalSize", size, pointer),
                ("LocalFree", None, pointer), ("DLLProcessMessage", pointer, pointer),
                ("DLLFreeMemory", None, pointer), ("DLLSetAuthenticateClient", None, ctypes.c_bool),
                ("DLLInitialize", ctypes.c_int32, pointer, pointer, pointer)]:
            getattr(self.library, function).restype = result
            getattr(self.library, function).argtypes = parameters
        text = lambda value: (value + "\0").encode("utf-16-le")
        if self.library.DLLInitialize(text(str(database)), text("SYSDBA"), None):
            raise Fault("The station did not start; the standard error output says why")
        if has_users:
            self.library.DLLStartup()
        self.library.DLLSetAuthenticateClient(has_users)  # the process may have had another station

    def close(self):
        self.library.DLLTerminate()
        self.library.DLLFinalize()

    def free(self, address):
        """Frees what an answer handed over by its address, such as the pixels of GetImage."""
        self.library.DLLFreeMemory(address)

    def log_in(self):
        """As the administrator, whose password comes from STATION_PASSWORD. Returns the session."""
        session = self.call(None, "Login", "Login", UserName="admin", KickOffExisting=True,
                            UserPassword=os.environ.get("STATION_PASSWORD"),
                            ClientMachineName=platform.node())["Result"]
        if not session:
            raise Fault("Wrong password")
        return session

    def call(self, session, service, operation, **values):
        """Returns the result ("Result") and the parameters that come back, by name."""
        definition = find_operation(service, operation)
        sent = [p for p in definition.parameters if p.direction != "out"]
        received = [p for p in definition.parameters if p.direction != "in"]
        if unknown := set(values) - {parameter.name for parameter in sent}:
            raise TypeError(f"{operation} takes no {', '.join(unknown)}")
        answer = self.exchange(
            b"RO107" + bytes(7) + uuid.UUID(session or FRONT_END).bytes_le
            + name(service) + name(operation)
            + b"".join(write(p.type, values.get(p.name)) for p in sent))
        reader = Reader(answer, 28)
        reader.name(), reader.name()  # the service and the operation
        if answer[6] == 2:
            raise Fault(f"{reader.name()}: {reader.name()}")
        result = [definition.result] if definition.result else []
        return {value.name: reader.read(value.type) for value in result + received}

    def exchange(self, message):
        request = self.library.LocalAlloc(0, len(message))
        if not request:
            raise Fault("The station answers only the process that has started it: use threads")
        ctypes.memmove(request, message, len(message))
        answer = self.library.DLLProcessMessage(request)
        self.library.LocalFree(request)
        try:
            return ctypes.string_at(answer, self.library.LocalSize(answer))
        finally:
            self.library.LocalFree(answer)
