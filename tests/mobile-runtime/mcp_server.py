"""Plays the mobile runtime: each line of its input is a step, each line of its output what came of it."""
import asyncio
import json
import sys
from importlib import import_module
from importlib.machinery import PathFinder


class InFront:
    """Some libraries put a finder of their own before all others."""

    def find_spec(self, name, path=None, target=None):
        return PathFinder.find_spec(name, path)


sys.meta_path.insert(0, InFront())


async def step(session, given):
    from thumb.llm import reliability
    from thumb.tools import command_tool

    if "command" in given:
        return await command_tool.RunAdbCommandTool().execute(CommandLine=given["command"])
    if "error" in given:
        failure = reliability.classify_failure(given["error"])
        return f"{failure.category.name} {failure.retry}"
    result = await session.call_raw(given.pop("action"), given)
    return result.content[0].text


async def main():
    session = import_module("thumb.mcp.action_session").ActionSession()
    print("ready", flush=True)
    while line := await asyncio.to_thread(sys.stdin.readline):
        print(json.dumps(await step(session, json.loads(line))), flush=True)


asyncio.run(main())
