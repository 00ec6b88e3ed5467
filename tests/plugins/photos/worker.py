"""Numbered photographs. It answers each of the core's questions, with the package's public names alone."""

from qv_sdk import AskAbout, HttpTransport, Item, Phrase, Plugin, Probe, Searches, SearchOffer, SettingField
from qv_sdk import SettingSection, Verdict, patterns, serve

HOME = "https://www.photos.example/"
WORDS = {"en": {"photos": "Photos", "size": "Size"}}


class Photos(Plugin):
    def discover(self, ctx):
        for address in patterns.addresses_of(ctx):
            ctx.emit(Item(address, address, transport=HttpTransport(referer=HOME)))

    def probe(self, ctx, urls):
        for url in urls:
            try:
                yield Probe(url, Verdict.MINE, item_count=patterns.size(url), preview_url=patterns.first(url))
            except patterns.PatternError as error:
                yield Probe(url, Verdict.NOT_MINE, error_key="probe.bad_pattern", params={"detail": str(error)})

    def ask_about(self, ctx, url, answers=None, *, wizard=False):
        chosen = (answers or {}).get("photos", {}).get("size", "large")
        size = SettingField("size", "string", chosen, "size", required=wizard)
        return AskAbout(url, [SettingSection("photos", "photos", fields=[size])], i18n=WORDS)

    def searches(self, ctx):
        return Searches([SearchOffer("photos", HOME, "photos", Phrase("/find/([^/]+)", "-"))], WORDS)


if __name__ == "__main__":
    serve(Photos())
