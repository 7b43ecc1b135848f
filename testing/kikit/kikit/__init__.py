"""A stand-in for KiKit, for tests and for trying panels by hand: set GAVROVESK_KIKIT_PATH to the folder above this one.

It runs on KiCad's real pcbnew and calls the real tabs plugin, but its panel is one plain rectangle: nothing is milled
out between the boards. Never order from it. KIKIT_STAND_IN makes it "fail", save with "markers", or "hang"."""

__version__ = "1.8.1"
