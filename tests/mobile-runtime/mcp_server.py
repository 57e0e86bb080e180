"""Simulates the mobile runtime. Steps and their results are JSON lines, or calls of its only MCP tool."""
import asyncio
import json
import os
import sys
from importlib import import_module
from importlib.machinery import PathFinder


class InFront:
    """Like some libraries, installs an import finder before all others."""

    def find_spec(self, name, path=None, target=None):
        return PathFinder.find_spec(name, path)


sys.meta_path.insert(0, InFront())


async def step(session, given):
    from thumb.llm import reliability
    from thumb.tools import command_tool

    if "together" in given:
        return await asyncio.gather(*(step(session, one) for one in given["together"]))
    if "command" in given:
        return await command_tool.RunAdbCommandTool().execute(CommandLine=given["command"])
    if "error" in given:
        failure = reliability.classify_failure(given["error"])
        return f"{failure.category.name} {failure.retry}"
    result = await session.call_raw(given.pop("action"), given)
    return result.content[0].text


async def answer(session, message):
    """The response to the engine; None for a notification."""
    params = message.get("params", {})
    if "id" not in message:
        return None
    if message["method"] == "initialize":
        about = {"name": "runtime", "version": "1"}
        result = {"protocolVersion": params["protocolVersion"], "capabilities": {"tools": {}}, "serverInfo": about}
    elif message["method"] == "tools/list":
        result = {"tools": [{"name": "step", "description": "One step.", "inputSchema": {"type": "object"}}]}
    else:
        done = await step(session, params["arguments"])
        told = f"{done} on {os.environ.get('ANDROID_SERIAL')} through {os.environ.get('THUMB_MODELS')}"
        result = {"content": [{"type": "text", "text": told}]}
    return {"jsonrpc": "2.0", "id": message["id"], "result": result}


async def main():
    session = import_module("thumb.mcp.action_session").ActionSession()
    print("ready", flush=True)
    while line := await asyncio.to_thread(sys.stdin.readline):
        given = json.loads(line)
        said = await (answer if "jsonrpc" in given else step)(session, given)
        if said is not None:
            print(json.dumps(said), flush=True)


asyncio.run(main())
