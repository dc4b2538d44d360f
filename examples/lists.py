#!/usr/bin/env python3
"""Shows a list that the station publishes under a name, such as those of the set-up screens.

    STATION_PASSWORD=… examples/lists.py libVexdra.so station.fdb AdminProviderService
    STATION_PASSWORD=… examples/lists.py libVexdra.so station.fdb AdminProviderService \\
        ConfigUserProvider USERNAME=admin

Without a name it shows the names. contract/README.md tells what a list looks like in a message.
"""
import struct
import sys

from station import Fault, Reader, Station


def text(value):
    return struct.pack("<I", len(value.encode())) + value.encode()


def params(values):
    return struct.pack("<I", len(values)) + b"".join(
        text(name) + b"\5" + text(value) for name, value in values.items())


BYTES = 8  # the type of a column that holds no text, such as signatures


class RowReader(Reader):
    def value(self, column_type):
        kind = self.take(1)[0]
        if kind == 5:
            return self.take(self.number()) if column_type == BYTES else self.name()
        return [None, False, True][kind] if kind < 3 else self.number("<q" if kind == 3 else "<d")

    def rows(self):
        columns = {}
        for _ in range(self.number()):
            name = self.name()
            columns[name] = self.number()
            self.take(4)  # the size
        for _ in range(self.number()):
            self.take(1)  # an unchanged row
            yield {name: self.value(column_type) for name, column_type in columns.items()}


def read_list(station, session, service, provider, **values):
    answer = station.call(session, service, "AS_GetRecords", ProviderName=provider, Count=-1,
                          Options=0, CommandText="", Params=params(values), OwnerData=b"")
    return list(RowReader(answer["Result"], 0).rows())


def main(library, database, service, provider=None, *values):
    station = Station(library, database)
    try:
        session = station.log_in()
        if provider:
            chosen = dict(value.split("=", 1) for value in values)
            for row in read_list(station, session, service, provider, **chosen):
                print(row)
        else:
            print(*station.call(session, service, "AS_GetProviderNames")["Result"], sep="\n")
    finally:
        station.close()


if __name__ == "__main__":
    if len(sys.argv) < 4:
        sys.exit(__doc__)
    try:
        main(*sys.argv[1:])
    except Fault as fault:
        sys.exit(str(fault))
