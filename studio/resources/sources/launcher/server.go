package main

import (
	"bytes"
	"crypto/sha256"
	"errors"
	"fmt"
	"net"
	"net/http"
	"os"
	"path"
	"path/filepath"
	"regexp"
	"runtime"
	"strings"
	"time"
)

const (
	firstPort   = 18760
	lastPort    = 18769
	sessionPath = "/__vantoro/session"
	// Tells a second start of the same files that they are being served already.
	folderHeader = "X-Vantoro-Folder"
	// Time for a slow machine to open its browser, and for a page that is reloaded to come back.
	waitForFirstPage = 3 * time.Minute
	waitForReload    = 5 * time.Second
)

// What a player asks for. Whatever else lies in the folder is nobody's business.
var served = regexp.MustCompile(`^/(index\.html|[\w.-]+\.json|bundle\.ploq|splash-custom\.png|(assets|static)(/[\w@-][\w@.-]*)+)$`)

// The system's own table may be empty or wrong, and browsers refuse scripts of another type.
var contentTypes = map[string]string{
	".html": "text/html; charset=utf-8", ".js": "text/javascript", ".css": "text/css", ".json": "application/json",
	".svg": "image/svg+xml", ".wasm": "application/wasm", ".mp4": "video/mp4", ".webm": "video/webm", ".m4a": "audio/mp4",
}

// Browsers keep saves by address. So each work has a loopback address of its own, on which it finds the first port free
// whatever else is being played. A Mac has only the one.
func loopbackAddress(work work) string {
	if runtime.GOOS == "darwin" {
		return "127.0.0.1"
	}
	return fmt.Sprintf("127.%d.%d.%d", work.identity[0]%254+1, work.identity[1], work.identity[2]%254+1)
}

func folderMark(work work) string {
	return fmt.Sprintf("%x", sha256.Sum256([]byte(work.folders[0])))
}

// Answers no listener when an earlier start serves this work still.
func listen(work work) (net.Listener, string, error) {
	client := http.Client{Timeout: time.Second, Transport: &http.Transport{}}
	patience := time.Now().Add(waitForReload + time.Second)
	// Kept while a port doesn't answer, since the copy that holds it may be ending.
	folder := ""
	for port := firstPort; port <= lastPort; {
		host := fmt.Sprintf("%s:%d", loopbackAddress(work), port)
		address := "http://" + host + "/"
		if listener, err := net.Listen("tcp4", host); err == nil {
			return listener, address, nil
		}
		if answer, err := client.Head(address); err == nil {
			folder = answer.Header.Get(folderHeader)
		}
		if folder == folderMark(work) {
			return nil, address, nil
		}
		if folder == "" || runtime.GOOS == "darwin" {
			port++
			continue
		}
		// Another copy, such as the version before this one, which may just have been closed. The saves are at its port.
		if time.Now().After(patience) {
			return nil, "", errors.New("这部作品的另一份正在运行。请先关闭它，再打开这一份，进度才能接上。")
		}
		time.Sleep(200 * time.Millisecond)
	}
	return nil, "", fmt.Errorf("本机端口 %d 至 %d 均被占用，请关闭其他正在运行的作品后重试。", firstPort, lastPort)
}

// The channel is closed when the last page has gone.
func serve(listener net.Listener, work work) <-chan struct{} {
	host := listener.Addr().String()
	pages := make(chan int)
	go http.Serve(listener, http.HandlerFunc(func(answer http.ResponseWriter, request *http.Request) {
		// A site that lets its own name lead to this address must not read the work.
		if origin := request.Header.Get("Origin"); request.Host != host || (origin != "" && origin != "http://"+host) {
			http.Error(answer, "Forbidden", http.StatusForbidden)
		} else if request.URL.Path == sessionPath {
			holdSession(answer, request, pages)
		} else {
			serveFile(answer, request, work)
		}
	}))

	ended := make(chan struct{})
	go func() {
		giveUp := time.After(waitForFirstPage)
		for open := 0; ; {
			select {
			case change := <-pages:
				giveUp = nil
				if open += change; open == 0 {
					giveUp = time.After(waitForReload)
				}
			case <-giveUp:
				close(ended)
				return
			}
		}
	}()
	return ended
}

func holdSession(answer http.ResponseWriter, request *http.Request, pages chan<- int) {
	pages <- 1
	answer.Header().Set("Content-Type", "text/event-stream")
	fmt.Fprint(answer, "retry: 1000\nevent: ready\ndata: {}\n\n")
	answer.(http.Flusher).Flush()
	<-request.Context().Done()
	pages <- -1
}

func serveFile(answer http.ResponseWriter, request *http.Request, work work) {
	name := request.URL.Path
	if name == "/" {
		name = "/index.html"
	}
	file := findFile(work, name)
	if file == "" {
		http.NotFound(answer, request)
		return
	}
	answer.Header().Set(folderHeader, folderMark(work))
	if contentType, known := contentTypes[strings.ToLower(path.Ext(name))]; known {
		answer.Header().Set("Content-Type", contentType)
	}
	// The files are on this disk already, and the next start may bring another version of them.
	answer.Header().Set("Cache-Control", "no-store")
	if name != "/index.html" {
		http.ServeFile(answer, request, file)
		return
	}
	page, err := os.ReadFile(file)
	if err != nil {
		http.Error(answer, err.Error(), http.StatusInternalServerError)
		return
	}
	session := "<script>window.hostSession = new EventSource('" + sessionPath + "')</script></head>"
	answer.Write(bytes.Replace(page, []byte("</head>"), []byte(session), 1))
}

func findFile(work work, name string) string {
	if !served.MatchString(name) {
		return ""
	}
	for _, folder := range work.folders {
		file := filepath.Join(folder, filepath.FromSlash(name))
		if info, err := os.Stat(file); err == nil && info.Mode().IsRegular() {
			return file
		}
	}
	return ""
}
