"""Follows the albums of a site with a login. A run that is continued goes on with the next page."""

import itertools
import json
import urllib.request

from qv_sdk import HttpTransport, Plugin, serve
from qv_sdk.transfer import Pump, Wanted


class Gallery(Plugin):
    def discover(self, ctx):
        place = ctx.state_dir / "pages_read"
        if not ctx.resume:
            place.unlink(missing_ok=True)
        pages_read = place.read_text().splitlines() if place.exists() else []
        with Pump(ctx) as pump:
            for album in ctx.sources:
                for number in itertools.count(1):
                    page = f"{album}?page={number}"
                    if page in pages_read:
                        continue
                    with urllib.request.urlopen(page) as answer:
                        login = HttpTransport(cookies=answer.headers["Set-Cookie"])
                        files = json.load(answer)
                    if not files:
                        break
                    for key, name, url in files:
                        pump.submit(Wanted(key=key, url=url, relative_path=name, transport=login))
                    with place.open("a") as file:
                        file.write(page + "\n")
                    ctx.checkpoint()
        place.unlink(missing_ok=True)
        ctx.checkpoint(resumable=False)


if __name__ == "__main__":
    serve(Gallery())
