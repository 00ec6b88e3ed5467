"""Runs a table of cases through `qv_sdk`: run_table.py MODULE TABLE. `shared_rules_test.cpp` says what a table is."""

import importlib
import json
import os
import pathlib
import sys
import tempfile

from qv_sdk.manifest import parse_sections
from qv_sdk.transfer import GateSnapshot, HostPolicy, HostRule, RetryPolicy, gates, hosts

module = importlib.import_module("qv_sdk." + sys.argv[1])


def engine_paths(named):
    os.environ[module.ENGINE_PATHS_ENV] = named
    return module.engine_paths()


def mount(named, libs):
    os.environ[module.ENGINE_PATHS_ENV] = named
    sys.path.clear()
    module.mount(pathlib.Path(libs))
    return list(sys.path)


def parse_handshake(frame):
    said = module.parse_handshake(frame)
    return [said.protocol_version, said.sdk_version, said.pid]


def ask_about(sections, menu, words):
    return module.AskAbout("u", parse_sections(sections), module.read_menu(menu), words or {}).to_dict()


def delay_before(policy, attempt, retry_after, pick):
    return RetryPolicy(**policy).delay_before(attempt, retry_after, {"min": min, "max": max}[pick])


def limits_for(policy, host):
    rules = [HostRule(*rule) for rule in policy.pop("rules", [])]
    limits = HostPolicy(rules, **policy).limits_for(host)
    return [limits.bucket, limits.connections, limits.min_interval]


def waits_from(limit, active, waiting, buckets):
    states = [gates.BucketState(*bucket) for bucket in buckets]
    return gates.waits_from(GateSnapshot(limit, active, waiting, states))


def parse_tool(changes):
    schema = {"type": "object", "additionalProperties": False, "properties": {}}
    smallest = {"name": "count", "description": "d", "hints": {}, "input_schema": schema}
    return module.parse_tool(smallest | changes, "here").to_dict()


# For what isn't simply called with the arguments of a row.
CALLS = {
    "AskAbout": ask_about,
    "control": lambda action, to, fields: module.control(action, to=to, **fields),
    "delay_before": delay_before,
    "engine_paths": engine_paths,
    "ensure_relative": lambda value, field: module.ensure_relative(value, field=field),
    "exhausted": lambda policy, attempt: RetryPolicy(**policy).exhausted(attempt),
    "hosts.host_of": hosts.host_of,
    "hosts.normalise_host": hosts.normalise_host,
    "limits_for": limits_for,
    "mount": mount,
    "parse_handshake": parse_handshake,
    "parse_tool": parse_tool,
    "parse_tools": lambda raw: module.parse_tools(raw).to_dict(),
    "read_menu": lambda raw: (menu := module.read_menu(raw)) and menu.to_dict(),
    "ScaledClock": lambda scale: module.ScaledClock(scale).scale,
    "server_pause": lambda headers, now: module.server_pause(headers, now=lambda: now),
    "standard": lambda status, pause, last: module.standard(module.RefusalView("", status, {}, pause, last=last)),
    "waits_from": waits_from,
    "worth_waiting": lambda policy, retry_after: RetryPolicy(**policy).worth_waiting(retry_after),
}


def answer(function, arguments):
    with tempfile.TemporaryFile("w+") as log:
        standard_error = os.dup(2)
        os.dup2(log.fileno(), 2)
        try:
            result = function(*arguments)
        except Exception as error:
            result = {"raises": f"{type(error).__name__}: {error}"}
        os.dup2(standard_error, 2)
        os.close(standard_error)
        log.seek(0)
        logged = log.read()
    return {"gives": result, "logs": logged} if logged else result


answers = {
    name: [answer(CALLS.get(name) or getattr(module, name), row[:-1]) for row in rows]
    for name, rows in json.loads(sys.argv[2]).items()
}
print(json.dumps(answers, default=str))
