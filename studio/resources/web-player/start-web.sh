#!/bin/sh
exec "$(dirname "$0")/Vantoro Web Launcher.app/Contents/MacOS/vantoro-web"
