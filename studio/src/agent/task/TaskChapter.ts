import type { OpenWork } from '#studio/state/document/openWork.ts';
import { getView } from '#studio/state/view/viewState.ts';

/** The chapter in which a task works. It stays the same while the author looks at another one. */
export class TaskChapter {
  readonly #work: OpenWork;
  #unitId: string | undefined;

  constructor(work: OpenWork) {
    this.#work = work;
    this.moveTo(getView().selectedChapterIndex);
  }

  get index(): number {
    const index = this.#work.current?.chapters.findIndex(({ unitId }) => unitId === this.#unitId) ?? -1;
    return index < 0 ? getView().selectedChapterIndex : index;
  }

  /** Moves the task to another chapter, as when the task itself has shown it. */
  moveTo(index: number): void {
    this.#unitId = this.#work.current?.chapters[index]?.unitId;
  }
}
