from thumb import phone


class RunShortAdbCommandTool:
    async def execute(self, CommandLine, ctx=None):
        phone.note("shell", CommandLine)
        return "ran"


class RunAdbCommandTool:
    async def execute(self, ctx=None, **kwargs):
        return await RunShortAdbCommandTool().execute(kwargs["CommandLine"])
