"""The base of every plug-in, and the loop that serves the core's commands with it."""

import sys
from typing import TYPE_CHECKING, Any

from qv_sdk import _plugin
from qv_sdk._diagnostics import logger, shown
from qv_sdk._stops import is_stop
from qv_sdk.ask_about import AskAbout
from qv_sdk.context import ProbeContext, RunContext
from qv_sdk.manifest import parse_sections
from qv_sdk.probe import Probe, Verdict
from qv_sdk.protocol import MAX_MESSAGE_SIZE
from qv_sdk.records import Result
from qv_sdk.searches import Searches
from qv_sdk.worker import WorkerConnection

if TYPE_CHECKING:
    from collections.abc import Iterable

    from qv_sdk.tools import ToolContext, ToolResult, Tools

CRASH_KEY = _plugin.CRASH_KEY
TOOL_ANSWER_CEILING = MAX_MESSAGE_SIZE - 65_536  # bytes; the rest is for the frame around the answer

_MAX_DETAIL_LENGTH = 10_000  # characters; an error may quote a whole page, and the traceback has it all


class Plugin:
    """Derive from this, override `discover`, and hand an instance to `serve`.

    Its methods are called one at a time, on the main thread. An error in one of them is printed with its traceback,
    which reaches the core's log, and costs only the run or the answer in hand.
    """

    def discover(self, ctx: RunContext) -> None:
        """One run: finds what `ctx.sources` lead to, and hands each file to a `qv_sdk.transfer.Pump`.

        A plug-in that fetches files itself hands `ctx.emit` an Item of each instead; `ctx.checkpoint` says how none is
        lost. `ctx` is a RunContext.

        Returning ends the run as completed, or as stopped if a stop was asked for. An error ends it as failed. It is a
        plain method: it neither yields nor is `async`.
        """
        raise NotImplementedError("a plugin must implement discover()")

    def probe(self, ctx: ProbeContext, urls: list[str]) -> Iterable[Probe]:
        """Returns a Probe for each of these addresses, which match the manifest's `addresses`. `ctx` is a ProbeContext.

        By default it claims them all, so a plug-in with the mask "*" must override it. A person is waiting.
        """
        return [Probe(url, Verdict.MINE) for url in urls]

    def searches(self, ctx: ProbeContext) -> Searches:
        """Returns the Searches from which a project may start. Called only if the manifest says `offers_searches`."""
        return Searches()

    def ask_about(
        self, ctx: ProbeContext, url: str, answers: dict[str, dict[str, Any]] | None = None, *, wizard: bool = False
    ) -> AskAbout:
        """Returns an AskAbout with the form for this one address.

        Called only if the manifest says `per_address_settings`.

        `answers` has what the person has said so far, by section and then by field. `wizard` is true while the
        project is being created: a field may then have another control, but the ids must be the same either way.
        """
        return AskAbout(url)

    def tools(self, ctx: ProbeContext) -> Tools:
        """Returns the `qv_sdk.tools.Tools` for AI agents. Called only if the manifest says `offers_tools`.

        The same process then serves the calls, one at a time, and lives on between them. When you have changed a tool,
        raise the manifest's `version` and refresh the plug-ins, or it goes on with the old code.
        """
        from qv_sdk.tools import Tools

        return Tools()

    def call_tool(self, ctx: ToolContext, name: str, arguments: dict[str, Any]) -> ToolResult:
        """Returns the `qv_sdk.tools.ToolResult` of one call. To refuse the call, raise a `qv_sdk.tools.ToolError`.

        `ctx` is a `qv_sdk.tools.ToolContext`, and `arguments` a dict that matches the tool's schema. For work that
        takes longer than a call may, start a thread, and offer another tool that asks how it goes.
        """
        from qv_sdk.tools import ToolError

        raise ToolError("UNKNOWN_TOOL", f"this plugin has no tool named {name!r}", "See tools/list.")


def serve(plugin: Plugin, *, connection: WorkerConnection | None = None) -> int:
    """Serves the core's commands with an instance of your Plugin, and then ends the process.

    No exit handler runs and no thread is waited for, so close your files before `discover` returns. With a
    `qv_sdk.worker.WorkerConnection` of your own, it uses that one, and returns 0 in place of ending the process.
    """
    runtime = _plugin.Runtime(connection or WorkerConnection.from_env())
    if connection is not None:
        try:
            return _serve(plugin, runtime)
        finally:
            _close(runtime)

    # An orderly shutdown would wait for the plug-in's threads, and the core for the end of the pipe.
    code = 1
    try:
        code = _serve(plugin, runtime)
    except BaseException as error:
        _print_traceback(error)
    finally:
        try:
            _close(runtime)
        finally:
            _plugin.exit_at_once(code)


def _close(runtime):
    runtime.close()
    _flush_output()


def _serve(plugin, runtime):
    while (command := runtime.next_command()) is not None:
        match command.action():
            case _plugin.START:
                _run(plugin, command, runtime)
                break
            case _plugin.STOP:
                break
            case _plugin.PROBE:
                _probe(plugin, command, runtime)
            case _plugin.ASK_ABOUT:
                _ask_about(plugin, command, runtime)
            case _plugin.SEARCHES:
                _searches(plugin, command, runtime)
            case _plugin.TOOLS:
                if _tools(plugin, command, runtime):
                    break
            case _plugin.TOOL_CALL:
                if _tool_call(plugin, command, runtime):
                    break
            case unknown:
                logger(__name__).warning("ignoring unknown control action %r", unknown)
    return 0


def _run(plugin, command, runtime):
    context = RunContext(buffer=runtime.buffer, **command.read_start())
    runtime.set_context(context._native)
    ticker = _plugin.BoardTicker(context._native, runtime.buffer)
    try:
        with _NoReturnFromForks():
            returned = plugin.discover(context)
        _refuse_unawaited(returned)
        if isinstance(returned, Result):
            logger(__name__).error("discover() returned %r, which is ignored; hand it to ctx.finish()", returned)
        if not context.finished:
            context.finish(Result.STOPPED if context.stopping else Result.COMPLETED)
    except Exception as error:
        if is_stop(error):
            if not context.finished:
                context.finish(Result.STOPPED)
        else:
            # Also after the plug-in's own `finish`: the core goes by the last outcome.
            _print_traceback(error)
            why = {"error": type(error).__name__, "detail": _detail_of(error)}
            context.log(CRASH_KEY, why)
            context.finish(Result.FAILED, error_key=CRASH_KEY, **why)
    finally:
        try:
            ticker.stop()
        finally:
            runtime.set_context(None)
            context._native.conclude()
            runtime.buffer.flush_records()


def _refuse_unawaited(returned):
    """Calling a generator or an `async def` runs none of its lines, which must not pass for a completed run."""
    if returned is None:
        return
    from _collections_abc import AsyncGenerator, Coroutine, Generator

    if isinstance(returned, Coroutine):
        returned.close()  # or Python adds a warning of its own
    if isinstance(returned, (Coroutine, AsyncGenerator)):
        raise TypeError("discover() is async, so none of it has run; make it a plain method that calls asyncio.run()")
    if isinstance(returned, Generator):
        raise TypeError("discover() is a generator, so none of it has run; call ctx.emit() in place of yield")


def _probe(plugin, command, runtime):
    urls = command.read_probe()

    def ask(context):
        verdicts = [probe.to_dict() for probe in plugin.probe(context, list(urls))]
        _log_suspicious_verdicts(verdicts, urls)
        return {_plugin.VERDICTS: verdicts}

    def fallback(error):
        failed = {"error_key": "probe.failed", "params": {"detail": _detail_of(error)}}
        return {_plugin.VERDICTS: [Probe(url, Verdict.UNREACHABLE, **failed).to_dict() for url in urls]}

    _answer(command, runtime, ask, fallback)


def _log_suspicious_verdicts(verdicts, urls):
    """Logs answers that look like mistakes.

    The core takes them as they are, so their author wouldn't learn why no plug-in claims an address.
    """
    unanswered = {*urls} - {str(verdict["url"]) for verdict in verdicts}
    if unanswered:
        message = "probe() has no answer for %d of %d addresses, such as %s; they count as unreachable"
        logger(__name__).error(message, len(unanswered), len(urls), shown(min(unanswered)))
    for odd in {str(verdict["verdict"]) for verdict in verdicts} - {*Verdict}:
        logger(__name__).error("probe() answered %r, which is not a Verdict; it claims no address", odd)


def _ask_about(plugin, command, runtime):
    url, answers, wizard = command.read_ask_about()

    def ask(context):
        form = plugin.ask_about(context, url, answers, wizard=wizard).to_dict()
        parse_sections(form["settings_schema"], f"ask_about({shown(url)})")  # so that its author learns of a fault
        return form

    _answer(command, runtime, ask, lambda error: AskAbout(url).to_dict())


def _searches(plugin, command, runtime):
    _answer(command, runtime, lambda context: plugin.searches(context).to_dict(), lambda error: Searches().to_dict())


# These two return whether the worker must end. A stop that comes while it is busy only reaches the context: it isn't
# queued as a command.


def _tools(plugin, command, runtime):
    from qv_sdk.tools import Tools, parse_tools

    def ask(context):
        listing = plugin.tools(context).to_dict()
        parse_tools(listing, f"{type(plugin).__name__}.tools()")  # so that its author learns of a fault
        return listing

    return _answer(command, runtime, ask, lambda error: Tools().to_dict())


def _tool_call(plugin, command, runtime):
    from qv_sdk.tools import ToolContext

    call = command.read_tool_call()
    question = command.read_question()
    if question["home_dir"] is None:
        runtime.answer(command, _internal("the call came without home_dir"))
        return False
    context = ToolContext(runtime.buffer, locale=call.locale, client=call.client, **question)
    runtime.set_context(context._native)
    try:
        answer = _call(plugin, context, call)
    finally:
        runtime.set_context(None)
    runtime.answer(command, answer)
    return context.stopping


def _call(plugin, context, call):
    from qv_sdk._tools import UnwritableAnswer
    from qv_sdk.tools import STOPPED_CODE, ToolError, ToolResult

    stopped = ToolError(STOPPED_CODE, "The person stopped the agent in Quivane.").to_answer()
    if context.stopping:
        return stopped
    try:
        with _NoReturnFromForks():
            returned = plugin.call_tool(context, call.name, call.arguments)
        if not isinstance(returned, ToolResult):
            raise TypeError(f"call_tool({call.name!r}) returned {type(returned).__name__}, not a ToolResult")
        answer = returned.to_dict()
    except ToolError as refusal:
        answer = refusal.to_answer()
    except UnwritableAnswer as error:
        answer = _not_json(error)
    except Exception as error:
        if is_stop(error):
            answer = stopped
        else:
            _print_traceback(error)
            answer = _internal(f"{type(error).__name__}: {_detail_of(error)}")
    return _fits_the_wire(answer)


def _fits_the_wire(answer):
    """Returns the answer, or a refusal that says why it can't be sent."""
    try:
        size = _plugin.size_of(answer)
    except ValueError as error:
        return _not_json(error)
    if size <= TOOL_ANSWER_CEILING:
        return answer
    refusal = {
        "code": "RESULT_TOO_LARGE",
        "message": f"the answer is {size} bytes, more than the {TOOL_ANSWER_CEILING} one message carries",
        "hint": "Ask for less: a narrower selector, a lower limit, no screenshot.",
    }
    return {"error": refusal} | {key: answer[key] for key in answer if key == "activity"}


def _not_json(error):
    _print_traceback(error)
    return _internal(f"the answer is not JSON: {_detail_of(error)}")


def _internal(message):
    from qv_sdk.tools import INTERNAL_CODE

    return {"error": {"code": INTERNAL_CODE, "message": message}}


def _answer(command, runtime, ask, fallback):
    """Sends exactly one answer: `fallback(error)` if the plug-in fails, or if its answer can't be encoded.

    Returns whether a stop was asked for meanwhile.
    """
    context = ProbeContext(runtime.buffer, **command.read_question())
    runtime.set_context(context._native)
    try:
        with _NoReturnFromForks():
            answer = ask(context)
        runtime.answer(command, answer)
    except Exception as error:
        _print_traceback(error)
        runtime.answer(command, fallback(error))
    finally:
        runtime.set_context(None)
    return context.stopping


class _NoReturnFromForks:
    """Ends a child that the plug-in has forked when it leaves the block, or it would go on as a second worker."""

    def __enter__(self):
        self._fork_count = _plugin.fork_count()

    def __exit__(self, kind, error, traceback):
        if _plugin.fork_count() == self._fork_count:
            return
        code = error.code if isinstance(error, SystemExit) else error
        try:
            if code is not None and not isinstance(code, int):
                _print_traceback(error)
                code = 1
            _flush_output()
        finally:
            _plugin.exit_at_once(code or 0)


def _flush_output():
    sys.stdout.flush()
    sys.stderr.flush()


def _print_traceback(error):
    sys.__excepthook__(type(error), error, error.__traceback__)  # works for any error, and without a stream


def _detail_of(error):
    """Returns the error's text, in a form that can always be encoded."""
    try:
        text = str(error)
    except Exception:
        text = "<exception str() failed>"
    return text[:_MAX_DETAIL_LENGTH].encode("utf-8", "backslashreplace").decode()
