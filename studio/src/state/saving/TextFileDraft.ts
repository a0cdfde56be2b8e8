import { translate } from '#studio/i18n/language.tsx';
import { getProjectBridge } from '#studio/platform/desktopBridge.ts';
import { errorText } from '#studio/platform/errorText.ts';
import { createQueues } from '#studio/platform/queue.ts';
import { createSignalStore } from '#studio/platform/signalStore.ts';
import { workKeyAt } from '../document/workKeys.ts';
import { versionOf } from '../files/changeText.ts';
import { decodeText, type TextEncodingName } from '../files/decodeText.ts';
import { FileTooLargeError, HttpStatusError, readBounded, TEXT_LIMIT_MB } from '../files/boundedRead.ts';
import { writeByHand } from './handWrites.ts';
import { lastWrites } from './lastWrites.ts';
import { toProjectFileUrl } from './projectFileUrl.ts';

const DEBOUNCE_MS = 800;

export type SaveStatus = 'idle' | 'unsaved' | 'saving' | 'saved' | 'error';

export interface TextFileState {
  content: string;
  /** The text that the file on the disk holds, as far as is known. */
  baseline: string;
  loading: boolean;
  loadError: string | null;
  isTooLarge: boolean;
  /** Null when the text could not be decoded whole. Only UTF-8 is written back. */
  encoding: TextEncodingName | null;
  saveStatus: SaveStatus;
  saveError: string | null;
  lastSavedAt: Date | null;
}

const UNREAD: TextFileState = {
  content: '',
  baseline: '',
  loading: true,
  loadError: null,
  isTooLarge: false,
  encoding: 'UTF-8',
  saveStatus: 'idle',
  saveError: null,
  lastSavedAt: null,
};

/** A queue for each file: its reads and writes never overlap, even from two drafts. */
const inOrder = createQueues();

/** Drafts with edits that aren't on the disk yet, by work and path. Saving the story doesn't include them. */
export const unwrittenTexts = new Map<string, TextFileDraft>();

/** Writes all drafts; rejects if one fails. Skips drafts whose folder now holds another work. */
export const saveUnwrittenTexts = (): Promise<unknown> =>
  Promise.all([...unwrittenTexts.values()].filter(({ isInPlace }) => isInPlace).map((draft) => draft.flush()));
lastWrites.add(saveUnwrittenTexts);

/** Returns the unwritten texts of one project by path. */
export const unwrittenTextsIn = (projectRoot: string): Record<string, string> =>
  Object.fromEntries(
    [...unwrittenTexts.values()]
      .filter((draft) => draft.isInPlace && draft.projectRoot === projectRoot)
      .map(({ relativePath, state }) => [relativePath, state.get().content]),
  );

/** A text file of the project that is open for editing. It is written a moment after the last edit. */
export class TextFileDraft {
  readonly state = createSignalStore(UNREAD);
  readonly #path: string;
  readonly #address: string;
  readonly #key: string;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #reads = 0;
  #writes = 0;

  /** Returns a draft for a file: the earlier one if that has edits that aren't written yet, else a new one. */
  static of(projectRoot: string, relativePath: string): TextFileDraft {
    const draft = new TextFileDraft(projectRoot, relativePath);
    return unwrittenTexts.get(draft.#key) ?? draft;
  }

  private constructor(
    readonly projectRoot: string,
    readonly relativePath: string,
  ) {
    this.#path = `${projectRoot}/${relativePath}`;
    this.#address = toProjectFileUrl(projectRoot, relativePath);
    this.#key = this.#keyNow;
  }

  get #keyNow(): string {
    return `${workKeyAt(this.projectRoot)}/${this.relativePath}`;
  }

  get isInPlace(): boolean {
    return this.#key === this.#keyNow;
  }

  /** Reads the file again, and drops unwritten edits. */
  readonly reloadFromDisk = async (): Promise<void> => {
    const read = ++this.#reads;
    clearTimeout(this.#timer);
    this.#change(UNREAD);
    const found = await inOrder(this.#path, () => this.#read());
    if (read === this.#reads) this.#change({ ...UNREAD, ...found, loading: false });
  };

  /** Reloads the file after another program has changed it, unless that would drop edits. */
  readonly followDisk = async (): Promise<void> => {
    const { content } = await inOrder(this.#path, () => this.#read());
    const { content: shown, baseline } = this.state.get();
    if (this.#isWritable && shown === baseline && content !== undefined && content !== baseline)
      await this.reloadFromDisk();
  };

  async #read(): Promise<Partial<TextFileState>> {
    try {
      const bytes = await readBounded(this.#address, undefined, TEXT_LIMIT_MB);
      const text = decodeText(bytes);
      return { ...text, baseline: text.content };
    } catch (error) {
      const unreadable = translate('viewer.unreadable', '无法读取文件内容（文件可能不存在或无读取权限）');
      const loadError = error instanceof HttpStatusError ? unreadable : errorText(error);
      return { loadError, isTooLarge: error instanceof FileTooLargeError, saveStatus: 'error' };
    }
  }

  get #isWritable(): boolean {
    const { loading, loadError, encoding } = this.state.get();
    return !loading && loadError === null && encoding === 'UTF-8';
  }

  readonly setContent = (content: string): void => {
    if (!this.#isWritable) return;
    clearTimeout(this.#timer);
    // While a write is under way, the baseline doesn't tell what the disk will hold.
    const isOnDisk = content === this.state.get().baseline && this.#writes === 0;
    this.#change({ content, saveStatus: isOnDisk ? 'saved' : 'unsaved' });
    if (!isOnDisk) this.#timer = setTimeout(() => void this.#write(false), DEBOUNCE_MS);
  };

  /** Writes the text, even if it hasn't changed. */
  readonly saveNow = (): Promise<unknown> => this.#write(true);

  /** Writes pending edits at once; throws when that fails. */
  async flush(): Promise<void> {
    const problem = await this.#write(false);
    if (problem) throw new Error(problem);
  }

  /** Returns this write's error message. The state may already show the next write. */
  async #write(isForced: boolean): Promise<string | null | undefined> {
    clearTimeout(this.#timer);
    if (!this.#isWritable) return undefined;
    return inOrder(this.#path, async () => {
      const { content, baseline, saveStatus } = this.state.get();
      if (!this.#isWritable) return undefined;
      if (content === baseline && !isForced) {
        this.#change(saveStatus === 'idle' ? {} : { saveStatus: 'saved' });
        return undefined;
      }
      this.#writes++;
      this.#change({ saveStatus: 'saving', saveError: null });
      const sent = await this.#send(content, baseline);
      this.#writes--;
      const outcome = this.#isWritable ? sent : {};
      this.#change(outcome);
      return outcome.saveError;
    });
  }

  async #send(text: string, baseline: string): Promise<Partial<TextFileState>> {
    try {
      await writeByHand(this.projectRoot, this.relativePath, () =>
        getProjectBridge().writeTextFile(this.#path, text, undefined, versionOf(baseline)),
      );
      return { baseline: text, saveStatus: 'saved', lastSavedAt: new Date() };
    } catch (error) {
      return { saveStatus: 'error', saveError: errorText(error) };
    }
  }

  #change(patch: Partial<TextFileState>): void {
    const state = { ...this.state.get(), ...patch };
    if (state.content !== state.baseline || this.#writes > 0) unwrittenTexts.set(this.#key, this);
    else if (unwrittenTexts.get(this.#key) === this) unwrittenTexts.delete(this.#key);
    this.state.set(state);
  }
}
