@echo off
call "%~dp0start-web.bat"
