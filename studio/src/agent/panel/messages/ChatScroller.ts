/** Decides which turns of a conversation are drawn, and whether the list follows the newest message. */
import { settleMedia } from '#studio/components/detached-window/scroll.ts';
import { createSignalStore } from '#studio/platform/signalStore.ts';
import { turnStarts } from './chatText.ts';

const TURNS_PER_PAGE = 5;
const BATCH_TURNS = 2;
const LOAD_EARLIER_THRESHOLD_PX = 200;
const SCROLL_IDLE_MS = 200;
const NEAR_BOTTOM_PX = 60;

/** Indexes of the first drawn and the first visible message. Messages between them are laid out hidden, then shown. */
interface Page {
  sessionId: string;
  mounted: number;
  visible: number;
}

type Messages = readonly { role: string }[];

const distanceToEnd = ({ scrollHeight, scrollTop, clientHeight }: HTMLElement) =>
  scrollHeight - scrollTop - clientHeight;

export class ChatScroller {
  readonly #page = createSignalStore<Page | null>(null);
  readonly subscribe = this.#page.subscribe;
  readonly getPage = this.#page.get;
  readonly isAwayFromLatest = createSignalStore(false);
  /** The index of the author's message whose turn is at the top of the view. */
  readonly topQuestion = createSignalStore(0);

  #list: HTMLElement | null = null;
  #messages: Messages = [];
  #isSuspended = false;
  #follows = true;
  #lastTop = 0;
  #scrolledAt = 0;
  /** Identifies the running load of earlier turns. A load that finds another object here was abandoned. */
  #load: object | null = null;
  #anchor: { element: HTMLElement; offset: number } | null = null;

  /** Gives the page to draw. A newly opened conversation shows its latest turns. */
  static pageOf(page: Page | null, sessionId: string, messages: Messages): Page {
    if (page?.sessionId === sessionId && page.visible < messages.length) return page;
    const start = turnStarts(messages).at(-TURNS_PER_PAGE) ?? 0;
    return { sessionId, mounted: start, visible: start };
  }

  readonly attach = (list: HTMLElement | null): (() => void) => {
    this.#list = list;
    const observer = new ResizeObserver(() => this.#keepAtBottom());
    if (list) observer.observe(list);
    list?.addEventListener('click', this.#readOpened);
    return () => {
      observer.disconnect();
      list?.removeEventListener('click', this.#readOpened);
      this.#list = this.#load = null;
    };
  };

  /** Adapts the scroll position. Call it after each drawing of the list, before the list is painted. */
  drawn(page: Page, messages: Messages, isSuspended: boolean): void {
    this.#messages = messages;
    this.#isSuspended = isSuspended;
    if (page !== this.#page.get()) {
      this.#load = this.#anchor = null;
      this.follow();
      this.#page.set(messages.length > 0 ? page : null);
    }
    const anchor = this.#anchor;
    if (anchor && this.#list && page.mounted === page.visible) {
      this.#anchor = null;
      if (anchor.element.isConnected) this.#list.scrollTop += anchor.element.offsetTop - anchor.offset;
      this.#lastTop = this.#list.scrollTop;
    }
    this.#keepAtBottom();
    if (this.#list && !isSuspended) this.#noteDistance(this.#list);
    this.#loadEarlierAtTop();
  }

  follow(): void {
    this.#follows = true;
    this.isAwayFromLatest.set(false);
  }

  readonly jumpToLatest = (): void => {
    this.follow();
    this.#list?.scrollTo({ top: this.#list.scrollHeight, behavior: 'smooth' });
  };

  readonly scrolled = (): void => {
    const list = this.#list;
    if (!list || this.#isSuspended) return;
    this.#scrolledAt = performance.now();
    const distance = distanceToEnd(list);
    const moved = list.scrollTop - this.#lastTop;
    // Scrolling up stops the following; scrolling down to near the end starts it again. Growing content does neither.
    if (moved < 0 && distance > 1) this.#follows = false;
    else if (distance <= (moved === 0 ? 1 : NEAR_BOTTOM_PX)) this.#follows = true;
    this.#lastTop = list.scrollTop;
    this.#noteDistance(list);

    const questions = [...list.querySelectorAll<HTMLElement>('.agent-msg.is-user:not(.agent-msg-preparing)')];
    const top = questions.findLast(({ offsetTop }) => offsetTop - list.scrollTop <= 25) ?? questions[0];
    if (top) this.topQuestion.set(Number(top.dataset.index));
    this.#loadEarlierAtTop();
  };

  readonly scrollToMessage = (index: number): void => {
    const page = this.#page.get();
    this.#follows = false;
    if (page && index < page.visible && !this.#isSuspended) {
      const start = turnStarts(this.#messages).findLast((first) => first <= index) ?? 0;
      this.#load = this.#anchor = null;
      this.#page.set({ ...page, mounted: start, visible: start });
    }
    void this.#nextFrame().then(() => {
      const element = this.#list?.querySelector<HTMLElement>(`[data-index="${index}"]`);
      this.#follows = false;
      if (element) this.#list?.scrollTo({ top: Math.max(0, element.offsetTop - 6), behavior: 'smooth' });
    });
  };

  /** Stops following when a part of the list is folded or unfolded: a jump to the end would move its button away. */
  readonly #readOpened = ({ target }: Event): void => {
    if (!(target as Element).closest('[aria-expanded]')) return;
    this.#follows = false;
    void this.#nextFrame().then(this.scrolled);
  };

  #noteDistance(list: HTMLElement): void {
    this.isAwayFromLatest.set(!this.#follows && distanceToEnd(list) > NEAR_BOTTOM_PX);
  }

  #keepAtBottom(): void {
    if (!this.#list || !this.#follows || this.#isSuspended) return;
    this.#list.scrollTop = this.#list.scrollHeight;
    this.#lastTop = this.#list.scrollTop;
  }

  #nextFrame(): Promise<unknown> {
    return new Promise((resolve) => (this.#list?.ownerDocument.defaultView ?? window).requestAnimationFrame(resolve));
  }

  /** Loads earlier turns when the list is near its top, or too short to scroll. */
  #loadEarlierAtTop(): void {
    const page = this.#page.get();
    const list = this.#list;
    if (!list?.clientHeight || !page?.visible || this.#load || this.#anchor || this.#isSuspended) return;
    if (list.scrollTop <= LOAD_EARLIER_THRESHOLD_PX) void this.#loadEarlier(list, page);
  }

  async #loadEarlier(list: HTMLElement, page: Page): Promise<void> {
    const load = (this.#load = {});
    const earlier = turnStarts(this.#messages)
      .filter((first) => first < page.visible)
      .slice(-TURNS_PER_PAGE);
    const target = earlier[0] ?? 0;
    while (earlier.length > 0) {
      await this.#nextFrame();
      if (this.#load !== load) return;
      this.#page.set({ ...page, mounted: earlier.splice(-BATCH_TURNS)[0]! });
    }
    do await new Promise((resolve) => setTimeout(resolve, SCROLL_IDLE_MS));
    while (this.#load === load && performance.now() - this.#scrolledAt < SCROLL_IDLE_MS);
    await settleMedia(list, list.ownerDocument);
    if (this.#load !== load) return;

    const element = list.querySelector<HTMLElement>('.agent-msg:not(.agent-msg-preparing)');
    this.#anchor = element && { element, offset: element.offsetTop };
    this.#load = null;
    this.#page.set({ ...page, mounted: target, visible: target });
  }
}
