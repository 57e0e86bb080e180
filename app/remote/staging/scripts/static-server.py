import sys
from functools import partial
from http.server import SimpleHTTPRequestHandler, ThreadingHTTPServer
from urllib.parse import unquote

class Handler(SimpleHTTPRequestHandler):
    def send_head(self):
        if "/." in unquote(self.path.split("?")[0]):
            return self.send_error(404)
        return super().send_head()

port, folder = int(sys.argv[1]), sys.argv[2]
ThreadingHTTPServer(("127.0.0.1", port), partial(Handler, directory=folder)).serve_forever()
