from qv_sdk import Group, Item, Plugin, serve

class Links(Plugin):
    def discover(self, ctx):
        ctx.emit(Group("all", "All links"))
        for position, source in enumerate(ctx.sources):
            ctx.emit(Item(key=source, url=source, parent="all", position=position))

if __name__ == "__main__":
    serve(Links())
