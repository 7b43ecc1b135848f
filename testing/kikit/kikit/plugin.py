class TabsPlugin:
    def __init__(self, preset, userArg):
        self.preset = preset
        self.userArg = userArg
