@echo off
start "" "%~dp0Vantoro Web Launcher.exe"
