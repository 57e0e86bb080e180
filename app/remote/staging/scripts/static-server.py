import os
import re
import stat
import sys
from functools import partial
from http.server import SimpleHTTPRequestHandler, ThreadingHTTPServer

port, folder = int(sys.argv[1]), sys.argv[2]

def is_shown(file):
    path, at, may = os.path.relpath(file, folder), folder, int(os.environ["VELMO_OPEN"], 8)
    for part in path.split("/"):
        at = os.path.join(at, part)
        mode = os.stat(at).st_mode
        may &= mode << 2 if stat.S_ISDIR(mode) else mode
    matches = lambda kind: re.search(os.environ[kind], path, re.I)
    # PHP files added later must not reveal their source.
    return not (matches("VELMO_HIDDEN") or path.lower().endswith(".php")) and (may & 4 or (may and matches("VELMO_SHOWN")))

class Handler(SimpleHTTPRequestHandler):
    def send_head(self):
        file = self.translate_path(self.path)
        for name in (file, os.path.join(file, "index.html"), os.path.join(file, "index.htm")):
            if os.path.isfile(name) and not is_shown(name):
                return self.send_error(404)
        return super().send_head()

    def list_directory(self, path):
        return self.send_error(404)

ThreadingHTTPServer(("127.0.0.1", port), partial(Handler, directory=folder)).serve_forever()
