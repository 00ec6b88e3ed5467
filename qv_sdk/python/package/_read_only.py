"""The dicts and lists that a record returns. They are copies, so they refuse changes, which would be lost.

They are real dicts and lists all the same, for `json`, `isinstance` and `==`. A copy of one can be changed.
"""


def _refuse(self, *arguments, **named):
    raise TypeError("what a record holds can't be changed; build a new record, with copy.replace() for one")


class ReadOnlyDict(dict):
    __slots__ = ()
    __setitem__ = __delitem__ = __ior__ = clear = pop = popitem = setdefault = update = _refuse

    def __reduce__(self):
        return dict, (dict(self),)


class ReadOnlyList(list):
    __slots__ = ()
    __setitem__ = __delitem__ = __iadd__ = __imul__ = _refuse
    append = clear = extend = insert = pop = remove = reverse = sort = _refuse

    def __reduce__(self):
        return list, (list(self),)


def read_only(value):
    if isinstance(value, dict):
        return ReadOnlyDict({name: read_only(member) for name, member in value.items()})
    if isinstance(value, list):
        return ReadOnlyList(map(read_only, value))
    if isinstance(value, tuple):
        return tuple(map(read_only, value))
    return value
