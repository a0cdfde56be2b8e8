/**
 * Copies the main document's style sheets and root attributes into a pop-out and keeps them up to
 * date. Everything is copied once at the start and again when the pop-out's document has loaded,
 * while two observers pass on later changes. A map ties each original sheet to its copy, so that
 * changes and removals reach the right element.
 */
const SOURCES = 'style, link[rel="stylesheet"]';
const ROOT_ATTRIBUTES = ['class', 'style', 'lang', 'dir'];

/** Keeps a pop-out window's styles the same as the main window's. Returns a function that stops that. */
export function mirrorDocument(source: Document, target: Document, win: Window): () => void {
  const copies = new Map<Element, Element>();

  const copyStyles = () => {
    // The base element makes relative addresses resolve as in the source, so it goes in before any
    // sheet. Its marker keeps later runs from adding another.
    if (!target.querySelector('base[data-hv-mirror]')) {
      const base = target.createElement('base');
      base.href = source.baseURI;
      base.dataset.hvMirror = '';
      target.head.prepend(base);
    }
    const sources = [...source.head.querySelectorAll(SOURCES)];
    for (const [original, copy] of copies) {
      if (sources.includes(original)) continue;
      copy.remove();
      copies.delete(original);
    }
    for (const original of sources) {
      const copy = copies.get(original);
      if (!copy) copies.set(original, target.head.appendChild(target.importNode(original, true)));
      else if (original.localName === 'style' && copy.textContent !== original.textContent) {
        // The text is written only when it differs, since writing it makes the browser parse the
        // sheet again.
        copy.textContent = original.textContent;
      }
    }
  };

  const copyAttributes = () => {
    copyRootAttributes(source.documentElement, target.documentElement);
    copyRootAttributes(source.body, target.body);
    // Copying the attributes overwrites the class, so the pop-out's own class is added again each
    // time.
    target.body.classList.add('hv-detached-body');
  };

  const copyAll = () => {
    // The old entries may point to dropped copies. If they stayed, the sheets would count as
    // present and would not be added again.
    copies.clear();
    copyStyles();
    copyAttributes();
  };
  copyAll();
  // The browser may load the empty document again after opening it, which drops the copies.
  win.addEventListener('DOMContentLoaded', copyAll);

  const styles = new MutationObserver(copyStyles);
  // The text of a style element lies below the head's direct children, so the whole subtree is
  // watched.
  styles.observe(source.head, { childList: true, characterData: true, subtree: true });
  const attributes = new MutationObserver(copyAttributes);
  attributes.observe(source.documentElement, { attributes: true });
  attributes.observe(source.body, { attributes: true });
  return () => {
    styles.disconnect();
    attributes.disconnect();
    win.removeEventListener('DOMContentLoaded', copyAll);
  };
}

function copyRootAttributes(from: Element, to: Element): void {
  for (const name of ROOT_ATTRIBUTES) {
    const value = from.getAttribute(name);
    // An attribute that the source has lost goes here too, so a class or language that was
    // switched off doesn't linger.
    if (value === null) to.removeAttribute(name);
    else to.setAttribute(name, value);
  }
}
