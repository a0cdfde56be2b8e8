// Plays an exported work on a machine that has nothing but a browser. Beside a website's files this program is the web
// launcher; in a packaged application, which has a "game-host.json", it is the desktop host.
package main

import (
	"crypto/sha256"
	"encoding/json"
	"errors"
	"fmt"
	"os"
	"path/filepath"
)

type work struct {
	// The first folder that has a file serves it.
	folders []string
	// Tells this work from others, from one version to the next.
	identity [sha256.Size]byte
	// Nil for a website, which opens in a tab.
	window *windowSettings
}

type windowSettings struct {
	Fullscreen    bool
	Width, Height int
}

func main() {
	if err := play(); err != nil {
		showError(err.Error())
		os.Exit(1)
	}
}

func play() error {
	work, err := findWork()
	if err != nil {
		return err
	}
	listener, address, err := listen(work)
	if err != nil {
		return err
	}
	fmt.Println(address)
	if listener == nil {
		_, err := show(work, address)
		return err
	}
	ended := serve(listener, work)
	closeBrowser, err := show(work, address)
	if err != nil {
		return err
	}
	<-ended
	closeBrowser()
	return nil
}

func findWork() (work, error) {
	program, err := os.Executable()
	if err != nil {
		return work{}, err
	}
	beside := filepath.Dir(program)
	resources := filepath.Join(beside, "resources")
	// On a Mac the program lies in "Contents/MacOS" of its application.
	if filepath.Base(beside) == "MacOS" {
		resources = filepath.Join(beside, "..", "Resources")
		beside = filepath.Join(beside, "..", "..", "..")
	}

	found := work{folders: []string{beside}}
	var host struct{ Window windowSettings }
	if readJSON(filepath.Join(resources, "game-host.json"), &host) == nil {
		found.folders = []string{filepath.Join(resources, "player"), filepath.Join(resources, "game-dist")}
		found.window = &host.Window
	}
	var bundle struct {
		Main struct {
			Meta struct{ BundleID, Title string }
		}
	}
	if readJSON(filepath.Join(found.folders[len(found.folders)-1], "bundle.json"), &bundle) != nil {
		return work{}, errors.New("找不到作品文件。请先完整解压作品，并让启动程序留在作品文件夹中。")
	}
	name := bundle.Main.Meta.BundleID
	if name == "" {
		name = bundle.Main.Meta.Title
	}
	found.identity = sha256.Sum256([]byte(name))
	return found, nil
}

func readJSON(path string, into any) error {
	text, err := os.ReadFile(path)
	if err != nil {
		return err
	}
	return json.Unmarshal(text, into)
}
