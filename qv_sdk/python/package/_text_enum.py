"""Enumerations whose members equal their texts. They behave like `enum.StrEnum`, which takes too long to import."""


class TextEnumType(type):
    def __call__(cls, value):
        try:
            return cls._by_value[value]
        except (KeyError, TypeError):
            raise ValueError(f"{value!r} is not a valid {cls.__name__}") from None

    def __getitem__(cls, name):
        return cls.__members__[name]

    def __iter__(cls):
        return iter(cls._by_value.values())

    def __reversed__(cls):
        return reversed(cls._by_value.values())

    def __len__(cls):
        return len(cls._by_value)

    def __repr__(cls):
        return f"<enum {cls.__name__!r}>"

    @property
    def __members__(cls):
        return {member.name: member for member in cls}


class TextEnum(str, metaclass=TextEnumType):
    __slots__ = ()

    @property
    def name(self):
        return self.upper()

    @property
    def value(self):
        return str(self)

    def __repr__(self):
        return f"<{type(self).__name__}.{self.name}: {self.value!r}>"

    def __reduce__(self):
        return type(self), (self.value,)


def text_enum(module, name, doc, texts):
    cls = TextEnumType(name, (TextEnum,), {"__module__": module, "__doc__": doc, "__slots__": ()})
    cls._by_value = {text: str.__new__(cls, text) for text in texts}
    for member in cls:
        setattr(cls, member.name, member)
    return cls
