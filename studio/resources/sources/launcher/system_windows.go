package main

import (
	"os"
	"os/exec"
	"path/filepath"
	"syscall"
	"unsafe"
)

func applicationBrowsers() (programs []string) {
	for _, browser := range []string{`Microsoft\Edge\Application\msedge.exe`, `Google\Chrome\Application\chrome.exe`} {
		for _, place := range []string{"ProgramFiles(x86)", "ProgramFiles", "LOCALAPPDATA"} {
			if folder := os.Getenv(place); folder != "" {
				programs = append(programs, filepath.Join(folder, browser))
			}
		}
	}
	return programs
}

func defaultBrowser(address string) *exec.Cmd {
	return exec.Command(filepath.Join(os.Getenv("SystemRoot"), `System32\rundll32.exe`), "url.dll,FileProtocolHandler", address)
}

func showError(message string) {
	const errorIcon = 0x10
	text, _ := syscall.UTF16PtrFromString(message)
	title, _ := syscall.UTF16PtrFromString("无法启动作品")
	messageBox := syscall.NewLazyDLL("user32.dll").NewProc("MessageBoxW")
	messageBox.Call(0, uintptr(unsafe.Pointer(text)), uintptr(unsafe.Pointer(title)), errorIcon)
}
