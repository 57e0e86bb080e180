"""
Approval check inside the mobile runtime. Reports each step that does more than read the phone's screen to Velmo, which decides
whether it needs the person's approval, and waits for the answer. It makes no decisions itself.

Every Python process of the runtime loads this file, so slow modules are imported only where they are needed. Print messages to
stderr: the runtime uses stdout.
"""
import os
import re
import sys

URL_ENV = "OOAHZ_GCZMF_GUARD_URL"
TOKEN_ENV = "OOAHZ_GCZMF_GUARD_TOKEN"
# Read-only actions need no approval. All other actions are reported, and rejected after the task was stopped.
READING = re.compile(r"(get|list)_\w+|take_screenshot|wait|sleep")
COMMAND_TOOLS = ("RunAdbCommandTool", "RunShortAdbCommandTool")
_ELEMENT_KEYS = (
    "text", "content-desc", "content_desc", "contentDescription", "accessibilityText", "desc",
    "resource-id", "resource_id", "class", "clickable", "focused", "bounds", "parsed_bounds", "package",
)  # fmt: skip
_MAX_ELEMENTS = 800
_READ = {"timeout_ms": 8000}

STOPPED = (
    "The user was asked about this step and said no, so it was not done. Stop now: do not retry it, do not look for another "
    "way to do it, and do not carry on with the task. Tell the user the task stopped because they declined this step."
)
UNREACHABLE = (
    "This step needs the user's OK, and Velmo could not ask them (the Velmo app may be closed). It was not done. Stop the task "
    "and tell the user to open Velmo and try again."
)
UNANSWERED = (
    "This step needs the user's OK, and no answer came from them. It was not done. Stop now, and do not look for another way to "
    "do it. Tell the user the task stopped because this step was waiting for their OK."
)
ENDED = "The user stopped this task, so this step was not done. Stop now, and do not look for another way to do it."
OFF = (
    "The user has turned mobile automation off, so this step was not done. Stop now, and do not look for another way to do it."
)
CHANGED = (
    "The phone's screen changed while the user was being asked about this step, so it was not done. Look at the screen again "
    "before you go on."
)


class GuardUnavailable(ImportError):
    def __init__(self, what):
        super().__init__(
            f"Velmo's approval check does not recognise this version of the mobile runtime ({what}). Update Velmo or reinstall "
            "the runtime from File > Mobile Automation, or switch the agent's phone to uninterrupted mode."
        )


class Application:
    """Client of Velmo's phone server. Requests return a dict, or None if they failed."""

    def __init__(self, url, token):
        self.host = url.removeprefix("http://").rstrip("/")
        self.headers = {"Authorization": f"Bearer {token}", "Content-Type": "application/json"}

    def _connect(self, seconds):
        from http.client import HTTPConnection

        # `HTTPConnection` ignores proxy settings, so the phone's screen content never leaves this computer.
        return HTTPConnection(self.host, timeout=seconds)

    def _request(self, connection, path, report):
        import json

        try:
            body = None if report is None else json.dumps(report, default=str).encode()
            connection.request("GET" if report is None else "POST", path, body, self.headers)
            response = connection.getresponse()
            answer = json.loads(response.read() or b"{}")
            if response.status != 200:
                return None
            return answer if isinstance(answer, dict) else {}
        except Exception:
            return None
        finally:
            connection.close()

    def ask_now(self, path):
        return self._request(self._connect(5), path, None)

    async def ask(self, path, report=None, seconds=5):
        import asyncio
        from contextlib import suppress
        from socket import SHUT_RDWR

        connection = self._connect(seconds)
        try:
            return await asyncio.to_thread(self._request, connection, path, report)
        except asyncio.CancelledError:
            # Close the socket: otherwise the thread waits for the person's answer, and Python can't exit before the thread ends.
            with suppress(OSError, AttributeError):
                connection.sock.shutdown(SHUT_RDWR)
            raise


class Guard:
    """Approval state of this process's task."""

    def __init__(self, url, token):
        self.application = Application(url, token)
        # The server's `round` when the person ticked "Don't ask again during this task".
        self.ticked = None
        # The reason to reject all further steps, once the task was stopped.
        self.stopped = None
        # Counters of the server at the last step: stopped tasks, and messages from the person.
        self.stops = self.written = None
        # Open approval requests of this task.
        self.waiting = set()

    async def _mode(self, package):
        """Requests the current mode, and detects that the person has stopped the task. Returns None if Velmo can't be reached."""
        answer = await self.application.ask(_mode_path())
        if answer is None:
            return None
        stops, written = answer.get("stops"), answer.get("written")
        if self.stops not in (None, stops) and not self.stopped:
            self.stopped = _cancel_task(package, ENDED)
        if self.written != written and not _task_description():
            # The runtime's server process outlives a task. A new message from the person starts another one.
            self.stopped = self.ticked = None
        self.stops, self.written = stops, written
        return answer

    async def may_look(self, package):
        """Returns None if read-only actions are allowed, else the reason."""
        answer = await self._mode(package)
        return _cancel_task(package, OFF) if answer and answer.get("mode") == "off" else None

    async def must_report(self, package):
        """Returns whether steps need a report, or the reason (a string) if all steps are rejected."""
        answer = await self._mode(package)
        if self.stopped:
            return self.stopped
        if answer is None:
            return _cancel_task(package, UNREACHABLE)
        if answer.get("mode") == "off":
            return _cancel_task(package, OFF)
        if self.ticked != answer.get("round"):
            self.ticked = None
        return answer.get("mode") != "uninterrupted" and self.ticked is None

    async def check(self, package, report, read_again=None):
        """Returns None if the step is allowed, else the reason. `read_again` reads the screen again after an approval."""
        agreed = None
        while True:
            if agreed:
                answer = await self.application.ask("/guard/recheck", {**report, "agreed": agreed}, 10)
            else:
                answer = await self.application.ask("/guard/check", {**report, "screenshot": None}, 10)
            if answer is None:
                return _cancel_task(package, UNREACHABLE)
            if self.stopped or answer.get("decision") == "allow":
                return self.stopped
            if answer.get("decision") != "ask" or (agreed and self.ticked is not None):
                return CHANGED
            answer = await self._wait_for_person({**report, "agreed": agreed})
            reason = self.stopped or self._settle(package, answer)
            if reason or not read_again:
                return reason
            # Report the step again: another task may have changed the screen while the person was reading.
            agreed = answer.get("agreed")
            report = await read_again()

    async def _wait_for_person(self, report):
        import asyncio

        # No timeout: the person may be away. If Velmo quits, the connection closes.
        question = asyncio.ensure_future(self.application.ask("/guard/approve", report, seconds=None))
        self.waiting.add(question)
        try:
            await asyncio.wait([question])
            return None if question.cancelled() else question.result()
        finally:
            self.waiting.discard(question)
            question.cancel()

    def _settle(self, package, answer):
        decision = answer and answer.get("decision")
        self.ticked = answer.get("round") if decision == "allow_task" else None
        if decision in ("allow", "allow_task"):
            return None
        self.stopped = UNREACHABLE if answer is None else UNANSWERED if decision == "unanswered" else STOPPED
        for question in self.waiting:
            question.cancel()
        return _cancel_task(package, self.stopped)


GUARD = None


def _cancel_task(package, reason):
    from importlib import import_module

    try:
        requests = import_module(f"{package}.runtime.cancel_requests")
        requests.request_cancel(
            session_id=os.environ.get(f"{package.upper()}_SESSION_ID"),
            pid=os.getpid(),
            process_created_at=requests.current_process_created_at(),
            reason=reason,
        )
    except Exception:
        pass  # The step is rejected anyway.
    return reason


def _task_description():
    for flag in ("--task-desc", "--task"):
        if flag in sys.argv[:-1]:
            return sys.argv[sys.argv.index(flag) + 1][:1000]
    return None


def _mode_path():
    """URL path with the task's description, so that the server can tell whether this task was stopped."""
    from urllib.parse import quote

    return f"/guard/mode?task={quote(_task_description() or '', safe='')}"


def _payload(result):
    content = getattr(result, "structuredContent", None) or {}
    inner = content.get("result", content)
    return inner if isinstance(inner, dict) else {}


def _size_of(picture):
    """Returns the width and height of a screenshot: the only source of the screen size that is always available."""
    from base64 import b64decode
    from struct import unpack

    data = b64decode(picture)
    if data.startswith(b"\x89PNG"):
        return unpack(">II", data[16:24])
    if data[8:15] == b"WEBPVP8":
        if data[15:16] == b"X":
            return 1 + int.from_bytes(data[24:27], "little"), 1 + int.from_bytes(data[27:30], "little")
        if data[15:16] == b"L":
            bits = int.from_bytes(data[21:25], "little")
            return 1 + (bits & 0x3FFF), 1 + (bits >> 14 & 0x3FFF)
        width, height = unpack("<HH", data[26:30])
        return width & 0x3FFF, height & 0x3FFF
    at = 2
    while data.startswith(b"\xff\xd8") and at + 9 < len(data):
        kind, length = data[at + 1], int.from_bytes(data[at + 2 : at + 4], "big")
        if 0xC0 <= kind <= 0xCF and kind not in (0xC4, 0xC8, 0xCC):
            height, width = unpack(">HH", data[at + 5 : at + 9])
            return width, height
        at += 2 + length
    return None


def _nearest(elements, target, size):
    """Limits the number of elements to those nearest to the target. For keys, which have no target, returns all."""
    if len(elements) <= _MAX_ELEMENTS or not (_is_point(target) and size):
        return elements
    x, y = target[0] * size[0] / 1000, target[1] * size[1] / 1000

    def distance(element):
        edges = re.findall(r"-?\d+(?:\.\d+)?", str(element.get("bounds") or element.get("parsed_bounds")))
        if len(edges) < 4:
            return sys.maxsize
        left, top, right, bottom = map(float, edges[:4])
        return max(left - x, x - right, 0) + max(top - y, y - bottom, 0)

    kept = sorted(range(len(elements)), key=lambda index: distance(elements[index]))[:_MAX_ELEMENTS]
    return [elements[index] for index in sorted(kept)]


def _is_point(value):
    return isinstance(value, (list, tuple)) and len(value) >= 2 and all(isinstance(part, (int, float)) for part in value[:2])


def _path(args):
    """Returns the points of a swipe, in any of the runtime's argument formats."""
    values = [[value.get("x"), value.get("y")] if isinstance(value, dict) else value for value in args.values()]
    points = [value for value in values if _is_point(value)]
    for value in values:
        if isinstance(value, (list, tuple)) and value and all(map(_is_point, value)):
            points += value
    for names in (("x1", "y1", "x2", "y2"), ("start_x", "start_y", "end_x", "end_y")):
        if all(name in args for name in names):
            x, y, to_x, to_y = (args[name] for name in names)
            points += [[x, y], [to_x, to_y]]
    return points


async def _report(session, call_raw, action, args):
    """Report about a step for the phone server: the action and the current screen."""

    async def read(what):
        try:
            return _payload(await call_raw(session, what, dict(_READ)))
        except Exception:
            return {}

    hierarchy, picture = await read("get_ui_hierarchy"), (await read("take_screenshot")).get("image_b64")
    try:
        size = _size_of(picture)
    except Exception:
        size = None
    target, points = args.get("target"), args.get("sequence")
    if action in ("swipe", "drag"):
        points = _path(args)
        target = points[0] if points else target
    found = hierarchy.get("elements") if hierarchy.get("ok") else None
    found = [found] if isinstance(found, dict) else found if isinstance(found, list) else []
    elements = [
        {
            key: element[key][:300] if isinstance(element[key], str) else element[key]
            for key in _ELEMENT_KEYS
            if element.get(key) is not None
        }
        for element in found
        if isinstance(element, dict)
    ]
    text = args.get("text")
    if isinstance(text, str) and len(text) > 500:
        # A line break submits the text, so preserve it when truncating.
        text = text[:499] + ("\n" if _has_line_break(text) else "")
    return {
        "action": action,
        "target": target,
        "points": points,
        "key": args.get("key"),
        "text": text,
        "task": _task_description(),
        "elements": _nearest(elements, target, size),
        "screen_unreadable": not elements,
        "screen": size and {"width": size[0], "height": size[1]},
        "screenshot": picture,
    }


def _has_line_break(text):
    return "\n" in str(text) or "\r" in str(text)


def _refusal(package, action, reason):
    """Returns a failed step in the runtime's own format."""
    from importlib import import_module

    from mcp.types import CallToolResult, TextContent

    types = import_module(f"{package}.mcp.action_types")
    failure = types.ActionResult.failure(action, reason, code=types.ActionCode.UNSUPPORTED)
    return CallToolResult(
        content=[TextContent(type="text", text=reason)],
        structuredContent=failure.model_dump(mode="json"),
        isError=False,
    )


def _wrapped(function, wrapper):
    from functools import update_wrapper

    update_wrapper(wrapper, function)
    wrapper.__velmo_guarded__ = True
    return wrapper


def _method(module, owner, name):
    """Returns the method to wrap. Raises GuardUnavailable if this version of the runtime doesn't have it."""
    from inspect import iscoroutinefunction

    method = getattr(getattr(module, owner, None), name, None)
    if not iscoroutinefunction(method):
        raise GuardUnavailable(f"{owner}.{name}")
    return method


def wrap_device(module, package):
    """Wraps the method that all actions on the phone use."""
    call_raw = _method(module, "ActionSession", "call_raw")
    if hasattr(call_raw, "__velmo_guarded__"):
        return

    async def guarded(self, name, args=None, *more, **named):
        given = args if isinstance(args, dict) else {}
        if READING.fullmatch(str(name)):
            reason = await GUARD.may_look(package)
            return _refusal(package, name, reason) if reason else await call_raw(self, name, args, *more, **named)
        reason = await GUARD.must_report(package)
        sequence = given.get("sequence")
        if reason is True and name == "click_sequence" and isinstance(sequence, (list, tuple)) and sequence:
            # Check each tap separately: a tap may change what the next one hits.
            rest = {key: value for key, value in given.items() if key != "sequence"}
            for point in sequence:
                result = await guarded(self, "click", {**rest, "target": point}, *more, **named)
                if _payload(result).get("ok") is False:
                    break
            return result
        if reason is True:

            def read():
                return _report(self, call_raw, name, given)

            reason = await GUARD.check(package, await read(), read)
        reason = GUARD.stopped or reason
        if reason:
            return _refusal(package, name, reason)
        return await call_raw(self, name, args, *more, **named)

    module.ActionSession.call_raw = _wrapped(call_raw, guarded)
    if _task_description():
        # Store the counter now, so that a stop before the first step is noticed.
        GUARD.stops = (GUARD.application.ask_now(_mode_path()) or {}).get("stops")


def wrap_commands(module, package):
    """Wraps the two tools that send shell commands to the phone."""
    from contextvars import ContextVar

    # One tool may call the other: prompt only once.
    allowed = ContextVar("allowed", default=False)

    def guard_tool(tool, execute):
        async def guarded(self, *args, **named):
            command, context = _command_of(execute, (self, *args), named)
            if command.strip() and not allowed.get():
                reason = await GUARD.must_report(package)
                if reason is True:
                    report = {"action": "shell", "command": command, "task": _task_description()}
                    reason = await GUARD.check(package, {**report, "screenshot": await _picture(context)})
                reason = GUARD.stopped or reason
                if reason:
                    return reason
            mark = allowed.set(True)
            try:
                return await execute(self, *args, **named)
            finally:
                allowed.reset(mark)

        tool.execute = _wrapped(execute, guarded)

    for owner in COMMAND_TOOLS:
        execute = _method(module, owner, "execute")
        if not hasattr(execute, "__velmo_guarded__"):
            guard_tool(getattr(module, owner), execute)


def _command_of(execute, args, named):
    from inspect import signature

    try:
        given = dict(signature(execute).bind_partial(*args, **named).arguments)
    except TypeError:
        given = {}
    rest = given.get("kwargs")
    given = {**named, **(rest if isinstance(rest, dict) else {}), **given}
    names = ("CommandLine", "command_line", "command", "cmd")
    return str(next((given[name] for name in names if given.get(name)), "")), given.get("ctx")


async def _picture(context):
    session = getattr(context, "action_session", None)
    try:
        return await session.screenshot_b64(timeout=8.0) if session and session.started else None
    except Exception:
        return None


def wrap_failures(module, package):
    """Ends the task immediately if the person has no AI tokens left. The runtime would retry for minutes."""
    from inspect import signature

    classify = getattr(module, "classify_failure", None)
    failure = getattr(module, "Failure", None)
    category = getattr(getattr(module, "FailureCategory", None), "BAD_REQUEST", None)
    if not (classify and failure and category) or hasattr(classify, "__velmo_guarded__"):
        return

    def guarded(error, *args, **named):
        text = str(error).lower()
        if "insufficient_quota" in text or "velmo ai tokens" in text:
            return failure(**dict(zip(signature(failure).parameters, (category, False, False))))
        return classify(error, *args, **named)

    module.classify_failure = _wrapped(classify, guarded)


# Module name suffix -> wrapper. The first part of the name is the runtime's package, which may vary.
WRAPS = {".mcp.action_session": wrap_device, ".tools.command_tool": wrap_commands, ".llm.reliability": wrap_failures}
# The runtime also works without these: they don't protect anything.
OPTIONAL_PATCHES = {wrap_failures}


def _apply(wrap, module, package):
    try:
        wrap(module, package)
    except Exception as error:
        if wrap in OPTIONAL_PATCHES:
            print(f"velmo: {error}", file=sys.stderr)
        elif isinstance(error, GuardUnavailable) and mode_now() == "uninterrupted":
            print(f"velmo: {error} Running without it: the agent's phone is in uninterrupted mode.", file=sys.stderr)
        else:
            raise


def mode_now():
    return (GUARD.application.ask_now("/guard/mode") or {}).get("mode")


class _Loader:
    """Implements only the minimum for an import. Other loader methods could run the module without the check."""

    def __init__(self, loader, package, wrap):
        self.loader, self.package, self.wrap = loader, package, wrap

    def create_module(self, spec):
        return self.loader.create_module(spec)

    def exec_module(self, module):
        self.loader.exec_module(module)
        _apply(self.wrap, module, self.package)


def _watch_imports():
    """Patches importlib's internal `_find_spec`, which all imports use, whatever finders other libraries install."""
    from importlib import _bootstrap, util

    find_spec = _bootstrap._find_spec

    def guarded(name, *where):
        spec = find_spec(name, *where)
        tail = next((tail for tail in WRAPS if name.endswith(tail)), None)
        if spec and tail:
            if not hasattr(spec.loader, "exec_module"):
                raise GuardUnavailable(name)
            spec.loader = _Loader(spec.loader, name.removesuffix(tail), WRAPS[tail])
        return spec

    _bootstrap._find_spec = util._find_spec = guarded


def install():
    global GUARD
    url, token = os.environ.get(URL_ENV), os.environ.get(TOKEN_ENV)
    if not (url and token):
        raise RuntimeError("Velmo's approval check was started without its address.")
    GUARD = Guard(url, token)
    for name, module in list(sys.modules.items()):
        for tail, wrap in WRAPS.items():
            if name.endswith(tail):
                _apply(wrap, module, name.removesuffix(tail))
    _watch_imports()
