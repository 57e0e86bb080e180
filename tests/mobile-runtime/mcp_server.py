"""Plays the mobile runtime: each line of its input is a step, each line of its output what came of it."""
import asyncio
import json
import sys


async def step(session, given):
    from thumb.tools import command_tool

    if "command" in given:
        return await getattr(command_tool, given.get("tool", "RunAdbCommandTool"))().execute(CommandLine=given["command"])
    result = await session.call_raw(given.pop("action"), given)
    return result.content[0].text


async def main():
    from thumb.mcp.action_session import ActionSession

    print("ready", flush=True)
    while line := await asyncio.to_thread(sys.stdin.readline):
        print(json.dumps(await step(ActionSession(), json.loads(line))), flush=True)


asyncio.run(main())
