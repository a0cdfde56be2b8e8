package main

import "os/exec"

func applicationBrowsers() (programs []string) {
	for _, name := range []string{"Google Chrome", "Microsoft Edge", "Chromium"} {
		programs = append(programs, "/Applications/"+name+".app/Contents/MacOS/"+name)
	}
	return programs
}

func defaultBrowser(address string) *exec.Cmd {
	return exec.Command("/usr/bin/open", address)
}

func showError(message string) {
	script := "on run {reason}\ndisplay alert \"无法启动作品\" message reason\nend run"
	_ = exec.Command("/usr/bin/osascript", "-e", script, message).Run()
}
