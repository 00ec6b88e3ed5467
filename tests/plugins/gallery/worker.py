"""Follows the albums of a site with a login. A run that is continued goes on with the next page."""

import itertools
import json
import urllib.request

from qv_sdk import HttpTransport, Plugin, serve
from qv_sdk.transfer import Pump, Wanted


class Gallery(Plugin):
    def discover(self, ctx):
        progress_file = ctx.state_dir / "pages_read"
        if not ctx.resume:
            progress_file.unlink(missing_ok=True)
        pages_read = progress_file.read_text().splitlines() if progress_file.exists() else []
        with Pump(ctx) as pump:
            for album in ctx.sources:
                for number in itertools.count(1):
                    page = f"{album}?page={number}"
                    if page in pages_read:
                        continue
                    with urllib.request.urlopen(page) as response:
                        login = HttpTransport(cookies=response.headers["Set-Cookie"])
                        files = json.load(response)
                    if not files:
                        break
                    for key, name, url in files:
                        pump.submit(Wanted(key=key, url=url, relative_path=name, transport=login))
                    with progress_file.open("a") as file:
                        file.write(page + "\n")
                    ctx.checkpoint()
        progress_file.unlink(missing_ok=True)
        ctx.checkpoint(resumable=False)


if __name__ == "__main__":
    serve(Gallery())
