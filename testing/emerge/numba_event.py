"""Stands for numba.core.event, through which the solver tells that it compiles itself."""


class Listener:
    pass


listeners = []


def register(kind, listener):
    assert kind == "numba:compile"
    listeners.append(listener)
