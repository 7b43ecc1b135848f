class TabAnnotation:
    def __init__(self, ref, origin, direction, width):
        self.ref = ref
        self.origin = origin
        self.direction = direction
        self.width = width
