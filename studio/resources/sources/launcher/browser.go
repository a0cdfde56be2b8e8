package main

import (
	"fmt"
	"os"
	"os/exec"
	"path/filepath"
	"syscall"
)

// Shows an application in a window of its own where a browser can make one, and a website in the default browser.
func show(work work, address string) (closeBrowser func(), err error) {
	if work.window != nil {
		for _, name := range applicationBrowsers() {
			if program, err := exec.LookPath(name); err == nil {
				return showWindow(program, work, address)
			}
		}
	}
	if err := defaultBrowser(address).Start(); err != nil {
		return nil, fmt.Errorf("无法打开浏览器：%w", err)
	}
	return func() {}, nil
}

func showWindow(program string, work work, address string) (func(), error) {
	settings, err := os.UserConfigDir()
	if err != nil {
		return nil, err
	}
	// The saves lie in this profile, out of reach of the player's everyday browser and of its clearing of data.
	profile := filepath.Join(settings, "Vantoro Games", fmt.Sprintf("%x", work.identity[:8]))
	browser := exec.Command(program, "--app="+address, "--user-data-dir="+profile,
		fmt.Sprintf("--window-size=%d,%d", work.window.Width, work.window.Height),
		"--no-first-run", "--no-default-browser-check", "--hide-crash-restore-bubble", "--disable-sync",
		"--disable-extensions", "--disable-background-mode", "--disable-features=Translate", "--use-mock-keychain",
		"--autoplay-policy=no-user-gesture-required")
	if work.window.Fullscreen {
		browser.Args = append(browser.Args, "--start-fullscreen")
	}
	if err := browser.Start(); err != nil {
		return nil, fmt.Errorf("无法打开作品窗口：%w", err)
	}
	// Only on a Mac does a browser stay when its last window has gone; elsewhere there is nobody left to hear this.
	return func() { _ = browser.Process.Signal(syscall.SIGTERM) }, nil
}
