/* oxlint-disable typescript/unbound-method -- it wraps the page's own functions */
// Runs before every document of a studio window and of the frames inside it. It is sent as plain text, so it stays
// plain script; pageSetup.ts fills in CONFIG and BRIDGE.
(() => {
  const config = CONFIG;
  let mayLeave = false;
  const droppedPaths = new WeakMap();

  // The main process can't hold back what these classes send.
  const senders = ['RTCPeerConnection', 'webkitRTCPeerConnection', 'WebTransport'];
  for (const name of [...senders, 'SpeechRecognition', 'webkitSpeechRecognition']) delete globalThis[name];
  mapAddresses(globalThis);
  // Browser keys and dropped files in a frame would reload the page around it, or lead away from it.
  if (globalThis !== top) {
    refuseBrowserWays(globalThis);
    vouchForKeys();
  }
  // Frames get no bridge.
  if (!config.socket || globalThis !== top || location.origin !== config.pageOrigin) return;
  const { transport, tellWindow } = connect();
  takeVouchedKeys();
  behaveAsWindow(tellWindow, transport.post);
  Object.defineProperty(globalThis, 'vantoroDesktop', { value: BRIDGE(transport), enumerable: true });

  /**
   * Lets page code use "vantoro-local://…" by mapping it to an http address and back. The engine itself loads this form
   * only for plain images, media, styles and classic scripts.
   */
  function mapAddresses(realm) {
    const schemes = config.schemes.join('|');
    const custom = new RegExp(`^(${schemes})://([\\w-]+)(?=[/?#]|$)`, 'i');
    const mapped = new RegExp(`^http://([\\w-]+)\\.(${schemes})\\.localhost(?=/|$)`, 'i');
    const toHttp = (value) => {
      const address = value instanceof URL ? value.href : value;
      if (typeof address !== 'string' || !custom.test(address)) return value;
      return address.replace(custom, (_, scheme, host) => `http://${host}.${scheme}.localhost`);
    };
    const toCustom = (value) =>
      typeof value === 'string' ? value.replace(mapped, (_, host, scheme) => `${scheme}://${host}`) : value;

    const properties = {
      HTMLImageElement: ['src', 'currentSrc'],
      HTMLMediaElement: ['src', 'currentSrc'],
      HTMLVideoElement: ['poster'],
      HTMLSourceElement: ['src'],
      HTMLIFrameElement: ['src'],
      HTMLEmbedElement: ['src'],
      HTMLObjectElement: ['data'],
      HTMLScriptElement: ['src'],
      HTMLLinkElement: ['href'],
      Response: ['url'],
      Request: ['url'],
      XMLHttpRequest: ['responseURL'],
    };
    for (const [type, names] of Object.entries(properties)) {
      const { prototype } = realm[type];
      for (const name of names) {
        const { get, set, ...rest } = Object.getOwnPropertyDescriptor(prototype, name);
        const accessors = { get: readAddress };
        if (set) accessors.set = writeAddress;
        Object.defineProperty(prototype, name, { ...rest, ...accessors });

        function readAddress() {
          return toCustom(get.call(this));
        }
        function writeAddress(value) {
          set.call(this, toHttp(value));
        }
      }
    }

    const element = realm.Element.prototype;
    const { setAttribute, setAttributeNS, getAttribute } = element;
    const attributes = new Set(['src', 'href', 'data', 'poster', 'xlink:href']);
    const isAddress = (name) => attributes.has(String(name).toLowerCase());
    element.setAttribute = function (name, value) {
      return setAttribute.call(this, name, isAddress(name) ? toHttp(value) : value);
    };
    element.setAttributeNS = function (space, name, value) {
      return setAttributeNS.call(this, space, name, isAddress(name) ? toHttp(value) : value);
    };
    element.getAttribute = function (name) {
      const value = getAttribute.call(this, name);
      return isAddress(name) ? toCustom(value) : value;
    };

    const { fetch } = realm;
    realm.fetch = (target, options) => fetch.call(realm, toHttp(target), options);
    const { open } = realm.XMLHttpRequest.prototype;
    realm.XMLHttpRequest.prototype.open = function (method, target, ...rest) {
      return open.call(this, method, toHttp(target), ...rest);
    };
    for (const type of ['Request', 'Worker', 'Audio', 'EventSource']) {
      realm[type] = new Proxy(realm[type], {
        construct: (original, [address, ...rest], self) =>
          Reflect.construct(original, address === undefined ? [] : [toHttp(address), ...rest], self),
      });
    }
  }

  /** The socket to the main process. A call lists its undefined arguments, which JSON can't hold. */
  function connect() {
    // Functions that the bridge needs, kept here because the page may replace them later.
    const { parse, stringify } = JSON;
    const { CONNECTING, OPEN } = WebSocket;
    const decoder = new TextDecoder('utf-8', { ignoreBOM: true });
    const decodePart = decoder.decode.bind(decoder);
    /** Long texts are decoded twice as fast in parts. */
    const decode = (data) => {
      const parts = [];
      for (let start = 0; start < data.byteLength; start += 65_536) {
        const part = new Uint8Array(data, start, Math.min(65_536, data.byteLength - start));
        parts.push(decodePart(part, { stream: true }));
      }
      return parts.join('') + decodePart();
    };
    const encoder = new TextEncoder();
    const encode = encoder.encode.bind(encoder);
    const socket = new WebSocket(config.socket);
    socket.binaryType = 'arraybuffer';
    const post = WebSocket.prototype.send.bind(socket);
    const early = [];
    const waiting = new Map();
    const listeners = new Map();
    let calls = 0;
    /** The call whose answer is the text that comes next. */
    let textFor;

    const sendFrame = (frame) => {
      if (socket.readyState === CONNECTING) early.push(frame);
      else post(frame);
    };
    /** Sends a window command ahead of waiting messages, so that a window closes when it is told to. */
    const tellWindow = (name, value) => sendFrame(stringify(['window', name, value]));
    /** Messages that wait for the long texts of the one before them, so that all arrive in order. */
    const queue = [];
    let isSending = false;
    const sendInOrder = async (message, texts = []) => {
      queue.push({ frame: stringify(message), texts });
      if (isSending) return;
      isSending = true;
      for (let next = queue.shift(); next; next = queue.shift()) {
        for (const text of next.texts) await sendText(text);
        sendFrame(next.frame);
      }
      isSending = false;
    };
    socket.addEventListener('open', () => {
      for (const frame of early.splice(0)) post(frame);
    });
    socket.addEventListener('message', ({ data }) => {
      const [kind, subject, ...rest] = typeof data === 'string' ? parse(data) : ['answer', textFor, decode(data)];
      if (kind === 'text') {
        textFor = subject;
        return;
      }
      if (kind === 'leave') {
        mayLeave = true;
        tellWindow('leaving');
        return;
      }
      if (kind === 'event') {
        for (const listener of Array.from(listeners.get(subject) ?? [])) listener(...rest);
        return;
      }
      const call = waiting.get(subject);
      waiting.delete(subject);
      if (kind === 'answer') call.resolve(rest[0]);
      else call.reject(new Error(`Error invoking remote method '${call.channel}': ${rest[0]}`));
    });
    socket.addEventListener('close', () => {
      for (const call of waiting.values()) call.reject(gone(call.channel));
      waiting.clear();
    });

    const nextTask = () =>
      new Promise((resolve) => {
        const { port1, port2 } = new MessageChannel();
        port1.onmessage = () => {
          port1.close();
          resolve();
        };
        port2.postMessage(null);
      });
    /** Sends a text in parts, so that the page can react to its user in between. An empty part ends the text. */
    const sendText = async (text) => {
      for (let start = 0, end; start < text.length; start = end) {
        end = start + 250_000;
        // A character of two halves (a surrogate pair) isn't split.
        if (/[\uD800-\uDBFF]/.test(text.charAt(end - 1))) end++;
        sendFrame(encode(text.slice(start, end)));
        await nextTask();
      }
      sendFrame(new Uint8Array());
    };

    const gone = (channel) => new Error(`'${channel}': the main process is gone`);

    const transport = {
      constants: config.constants,
      call: (channel, args) =>
        new Promise((resolve, reject) => {
          if (socket.readyState > OPEN) throw gone(channel);
          const id = ++calls;
          waiting.set(id, { channel, resolve, reject });
          const missing = args.flatMap((value, index) => (value === undefined ? [index] : []));
          const { rest, places, texts } = takeLongTexts(args);
          sendInOrder(['call', id, channel, rest, missing, places], texts).catch(reject);
        }),
      post: (channel, value) => void sendInOrder(['post', channel, value]),
      on(channel, listener) {
        const own = (...payload) => listener(...payload);
        if (!listeners.has(channel)) listeners.set(channel, new Set());
        listeners.get(channel).add(own);
        return () => void listeners.get(channel).delete(own);
      },
      pathsOf,
    };
    return { transport, tellWindow };
  }

  /**
   * Takes long texts out of the arguments, and out of records among these. They are sent as bytes ahead of the call,
   * since writing them into its JSON would block the page many times longer.
   */
  function takeLongTexts(args) {
    const isLong = (value) => typeof value === 'string' && value.length > 50_000;
    const places = [];
    const texts = [];
    const take = (value, ...place) => {
      if (!isLong(value)) return value;
      places.push(place);
      texts.push(value);
      return '';
    };
    const rest = args.map((value, index) => {
      const isRecord = typeof value === 'object' && value !== null && !Array.isArray(value);
      if (!isRecord || !Object.values(value).some(isLong)) return take(value, index);
      return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, take(member, index, key)]));
    });
    return { rest, places, texts };
  }

  /**
   * Returns the paths of files synchronously: the page halts at `debugger`, and the main process finds this function on
   * its stack, looks the paths up, sets `paths` and lets the page go on.
   */
  function pathsOf(files) {
    if (files.every((file) => droppedPaths.has(file))) return files.map((file) => droppedPaths.get(file));
    let paths = files.map(() => '');
    // oxlint-disable-next-line no-debugger
    debugger;
    return paths;
  }

  /**
   * Holds dropped files back until the main process has found their paths, then repeats the drop. Halting the page as
   * in `pathsOf` would lose the keys that are pressed meanwhile.
   */
  function holdDrops(tellWindow) {
    const held = [];
    Object.defineProperty(globalThis, 'takeHeldDrop', { value: () => held.shift() });
    const hold = (event) => {
      const { target, dataTransfer, isTrusted } = event;
      if (!isTrusted || !dataTransfer?.files.length || target.type === 'file') return;
      event.preventDefault();
      event.stopImmediatePropagation();
      // The drop's own data can be read only while it is handled.
      const copy = new DataTransfer();
      for (const file of dataTransfer.files) copy.items.add(file);
      for (const type of dataTransfer.types) if (type !== 'Files') copy.setData(type, dataTransfer.getData(type));
      const { clientX, clientY, screenX, screenY, ctrlKey, shiftKey, altKey, metaKey } = event;
      const hand = { clientX, clientY, screenX, screenY, ctrlKey, shiftKey, altKey, metaKey };
      const files = [...copy.files];
      const handOn = (paths) => {
        paths.forEach((path, index) => droppedPaths.set(files[index], path));
        const drop = new DragEvent('drop', {
          ...hand,
          dataTransfer: copy,
          bubbles: true,
          cancelable: true,
          composed: true,
        });
        (target.isConnected ? target : document.elementFromPoint(clientX, clientY))?.dispatchEvent(drop);
      };
      held.push(Object.assign(files, { handOn }));
      tellWindow('drop');
    };
    addEventListener('drop', hold, true);
  }

  function behaveAsWindow(tellWindow, post) {
    // Closing asks the main process first. Once that agrees, only the page's own listeners are asked.
    addEventListener('beforeunload', (event) => {
      if (!mayLeave) event.preventDefault();
      mayLeave = false;
    });
    window.close = () => tellWindow('close');
    refuseWindows(tellWindow, post);
    refuseBrowserWays(window, post);
    reportState(tellWindow);
    holdDrops(tellWindow);
    // Pages take this object as the sign of an overlaid title bar, but every app window has it.
    if (!navigator.windowControlsOverlay?.visible) delete Navigator.prototype.windowControlsOverlay;
  }

  /** Refuses browser keys, dropped files and the browser's menu. Frames get no `post`, and so no menu keys. */
  function refuseBrowserWays(realm, post) {
    refuseBrowserKeys(realm, post);
    refuseDroppedFiles(realm);
    refuseBrowserMenu(realm);
  }

  /**
   * A frame passes unused keys on to the page around it, as the "chord" of a message. Code in the frame could fake such
   * messages, and so close the work. This reports each real key press to the page before the frame's own code gets it.
   */
  function vouchForKeys() {
    const { apply } = Reflect;
    const names = ['key', 'code', 'ctrlKey', 'metaKey', 'shiftKey', 'altKey'];
    // The getters are looked up now, since the frame's code may replace them later.
    const getters = names.map((name) => Object.getOwnPropertyDescriptor(KeyboardEvent.prototype, name).get);
    const vouch = (event) => {
      if (!event.isTrusted) return;
      const chord = { __proto__: null };
      for (let at = 0; at < names.length; at++) chord[names[at]] = apply(getters[at], event, []);
      top.postMessage({ keySecret: config.keySecret, chord }, config.pageOrigin);
    };
    addEventListener('keydown', vouch, true);
  }

  /** Drops every "chord" that is not the last key pressed in its frame. */
  function takeVouchedKeys() {
    let last;
    const check = (event) => {
      const { data, source } = event;
      if (!data?.chord) return;
      const isVouched = data.keySecret === config.keySecret;
      const isPressed =
        last?.source === source && Object.entries(last.chord).every(([name, value]) => data.chord[name] === value);
      last = isVouched ? { source, chord: data.chord } : undefined;
      if (isVouched || !isPressed) event.stopImmediatePropagation();
    };
    addEventListener('message', check, true);
  }

  function refuseWindows(tellWindow, post) {
    const { open } = window;
    window.open = (address = '', name = '', features = '') => {
      const target = String(address);
      const isPopOut = config.popOutPrefix && String(name).startsWith(config.popOutPrefix);
      if (!isPopOut || (target !== '' && target !== 'about:blank')) {
        tellWindow('open', { address: target && new URL(target, document.baseURI).href, name: String(name) });
        return null;
      }
      // The address is empty, since "about:blank" would wipe a window that is open already.
      const child = open.call(window, '', name, `popup,${features}`);
      if (child && !child.closed && !child.isPrepared) {
        child.isPrepared = true;
        mapAddresses(child);
        child.open = () => null;
        refuseBrowserWays(child, post);
        child.addEventListener('click', keepLinks);
        child.addEventListener('auxclick', keepLinks);
      }
      return child;
    };

    const linkOf = (event) =>
      event
        .composedPath()
        .find((node) => /^(?:a|area)$/.test(node.localName) && node.href && !node.hasAttribute('download'));
    const keepLinks = (event) => {
      if (linkOf(event)) event.preventDefault();
    };
    const openLink = (event) => {
      const link = linkOf(event);
      if (!link || event.defaultPrevented) return;
      const leadsWithin = link.hash && link.href.replace(link.hash, '') === location.href.replace(location.hash, '');
      // A click on a link within the page stays here. The middle button would open a second page of the studio.
      if (leadsWithin && event.type === 'click') return;
      event.preventDefault();
      // A link in an SVG drawing has no origin, and leads nowhere.
      if (link.origin && link.origin !== location.origin) tellWindow('open', { address: link.href, name: link.target });
    };
    addEventListener('click', openLink);
    addEventListener('auxclick', openLink);
  }

  /** Turns off keys of browser commands that a desktop window doesn't have. The page itself may still use the keys. */
  function refuseBrowserKeys(realm, post) {
    const browserKeys = /^(C-([dghjlnoprstu]|S-[bjnort])|F[1357]|F5|S-F5|C-F5|A-Arrow(Left|Right))$/i;
    const developerKeys = /^(F12|C-S-[cij]|C-A-i)$/i;
    const chordOf = (event) =>
      (event.ctrlKey || event.metaKey ? 'C-' : '') +
      (event.altKey ? 'A-' : '') +
      (event.shiftKey ? 'S-' : '') +
      event.key;
    const lastWord = (event) => {
      if (browserKeys.test(chordOf(event))) event.preventDefault();
    };
    const firstWord = (event) => {
      if (config.refuseDeveloperTools && developerKeys.test(chordOf(event))) {
        // The page still gets these keys: the stage editor copies a style with Ctrl+Shift+C.
        event.preventDefault();
      }
      const chord = chordOf(event).toLowerCase();
      if (post && event.metaKey && config.menuKeys.includes(chord)) {
        event.preventDefault();
        post('menu:key', chord);
      }
      // The listener is added anew for each key, so that the page's own listeners come first.
      realm.removeEventListener('keydown', lastWord);
      realm.addEventListener('keydown', lastWord);
    };
    realm.addEventListener('keydown', firstWord, true);
  }

  /** Refuses files that are dropped beside the page's drop zones: the browser would open them in place of the page. */
  function refuseDroppedFiles(realm) {
    const keepPage = (event) => {
      const takesFiles = event.target.localName === 'input' && event.target.type === 'file';
      if (!takesFiles && event.dataTransfer?.types.includes('Files')) event.preventDefault();
    };
    realm.addEventListener('dragover', keepPage);
    realm.addEventListener('drop', keepPage);
  }

  /**
   * Hides the browser's menu except in fields and while text is selected: "Copy" and "Paste" help there, but "Back" and
   * "Reload" nowhere.
   */
  function refuseBrowserMenu(realm) {
    realm.addEventListener('contextmenu', (event) => {
      const { target } = event;
      const isText = target.isContentEditable || ['INPUT', 'TEXTAREA'].includes(target.tagName);
      if (!isText && !String(realm.getSelection())) event.preventDefault();
    });
  }

  function reportState(tellWindow) {
    const said = {};
    const say = (name, value) => {
      if (said[name] === value) return;
      said[name] = value;
      tellWindow(name, value);
    };
    const report = () => {
      say('focus', document.hasFocus());
      say('full-screen', matchMedia('(display-mode: fullscreen)').matches || !!document.fullscreenElement);
      // A window that is just opening has no size yet.
      say('too-small', outerWidth > 0 && (outerWidth < config.minWidth || outerHeight < config.minHeight));
    };
    for (const name of ['focus', 'blur', 'resize', 'fullscreenchange']) addEventListener(name, report, true);
    // Focus that returns into an embedded frame raises no event here, so the state is also checked regularly.
    setInterval(report, 250);
  }
})();
