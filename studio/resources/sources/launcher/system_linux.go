// No export is made for Linux; the tests run the program there.

package main

import (
	"fmt"
	"os"
	"os/exec"
)

func applicationBrowsers() []string {
	return []string{"chromium", "google-chrome"}
}

func defaultBrowser(address string) *exec.Cmd {
	return exec.Command("xdg-open", address)
}

func showError(message string) {
	fmt.Fprintln(os.Stderr, message)
}
