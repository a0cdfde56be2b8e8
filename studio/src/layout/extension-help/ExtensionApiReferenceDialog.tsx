/*
 * Shows the API reference in a document window, beside an outline built from the headings as
 * rendered, not from the Markdown source. The window and the outline share `contentRef`: once
 * mounted, the outline reads the h2 and h3 elements that have an id, then watches the h3 ones
 * while the reader scrolls. Clicks and scrolling set the same active entry.
 */
import { type RefObject, useEffect, useRef, useState } from 'react';
import { useLanguage } from '#studio/i18n/language.tsx';
import { API_REFERENCE_DOC, type DocumentPlace } from './documents.ts';
import { type DocumentDialogProps, DocumentWindow, NavigationButton } from './DocumentWindow.tsx';

export function ExtensionApiReferenceDialog({ open, initialPlace, onCancel }: DocumentDialogProps) {
  const { t } = useLanguage();
  const [place, setPlace] = useState<DocumentPlace>(initialPlace ?? { doc: API_REFERENCE_DOC });
  const contentRef = useRef<HTMLDivElement>(null);
  if (!open) return null;
  const title = t('topbar.help.extension_api', '扩展 API');
  return (
    <DocumentWindow {...{ title, place, contentRef }} onGo={setPlace} onClose={onCancel}>
      <Outline contentRef={contentRef} />
    </DocumentWindow>
  );
}

const isEntry = (heading: Element) => heading.tagName === 'H3';

/** Lists the headings, and marks the current entry. */
function Outline({ contentRef }: { contentRef: RefObject<HTMLDivElement | null> }) {
  const [headings, setHeadings] = useState<Element[]>([]);
  const [active, setActive] = useState<Element>();
  useEffect(() => {
    // The non-null assertion needs the window to have attached the ref and rendered the document
    // before this effect runs. The ref object is stable, so the headings are read once for each
    // mount.
    const root = contentRef.current!;
    const found = [...root.querySelectorAll('h2[id], h3[id]')];
    setHeadings(found);
    setActive(found.find(isEntry));
    // The bottom margin of -70% leaves the top 30% of the scroll area as the observed zone: at a
    // height of 500px, a heading counts within the first 150px.
    const observer = new IntersectionObserver(
      (changes) => {
        // The callback gets only the headings whose visibility changed. If none of them entered
        // the zone, `topmost` is undefined and the last mark stays, as it should inside a long
        // section.
        const [topmost] = changes
          .filter(({ isIntersecting }) => isIntersecting)
          .toSorted((a, b) => a.boundingClientRect.top - b.boundingClientRect.top);
        if (topmost) setActive(topmost.target);
      },
      { root, rootMargin: '0px 0px -70% 0px' },
    );
    for (const heading of found.filter(isEntry)) observer.observe(heading);
    return () => observer.disconnect();
  }, [contentRef]);

  const go = (heading: Element) => {
    setActive(heading);
    heading.scrollIntoView({ behavior: 'smooth' });
  };
  return headings.map((heading) =>
    isEntry(heading) ? (
      <NavigationButton key={heading.id} isActive={heading === active} onClick={() => go(heading)}>
        {heading.textContent}
      </NavigationButton>
    ) : (
      <h3 key={heading.id} className="settings-group">
        {heading.textContent}
      </h3>
    ),
  );
}
