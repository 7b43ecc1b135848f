"""python3 install.py FOLDER: makes a Python environment there with the stand-in as its `emerge`, and prints its Python.
The runner is started with -I, which ignores PYTHONPATH. gmsh, numpy, psutil and loguru are the system's."""

import shutil
import sys
import venv
from pathlib import Path

folder = Path(sys.argv[1]).absolute()
venv.create(folder, system_site_packages=True, symlinks=True, with_pip=False)
packages = next(folder.glob("lib/python*/site-packages"))
shutil.copytree(Path(__file__).parent, packages / "emerge", dirs_exist_ok=True)
(packages / "numba/core").mkdir(parents=True, exist_ok=True)
shutil.copy(Path(__file__).parent / "numba_event.py", packages / "numba/core/event.py")
(packages / "emerge-2.8.9.dist-info").mkdir(exist_ok=True)
(packages / "emerge-2.8.9.dist-info/METADATA").write_text("Metadata-Version: 2.1\nName: emerge\nVersion: 2.8.9\n")
print(folder / "bin/python")
