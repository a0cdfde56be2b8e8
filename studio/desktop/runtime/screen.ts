import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Rectangle, WindowOptions } from './index.ts';
import type { Session } from './pipeClient.ts';

const USUAL: Rectangle = { x: 0, y: 0, width: 1920, height: 1080 };

/** The usable area of the main screen. Only a page can measure it, so the first window uses the last run's value. */
export class Screen {
  private readonly file: string;
  private area = USUAL;

  constructor(profileFolder: string) {
    this.file = join(profileFolder, 'screen.json');
    try {
      this.area = { ...USUAL, ...(JSON.parse(readFileSync(this.file, 'utf8')) as Partial<Rectangle>) };
    } catch {
      // No usable file yet.
    }
  }

  /** Returns a window's place: in the middle unless the options name one, and never larger than the screen. */
  place({ x, y, width, height }: WindowOptions): Rectangle {
    const fitting = { width: Math.min(width, this.area.width), height: Math.min(height, this.area.height) };
    return {
      x: x ?? this.area.x + Math.round((this.area.width - fitting.width) / 2),
      y: y ?? this.area.y + Math.round((this.area.height - fitting.height) / 2),
      ...fitting,
    };
  }

  /** Asks a page for the area, and returns whether it has changed. */
  async learn(session: Session): Promise<boolean> {
    const script = '[screen.availLeft, screen.availTop, screen.availWidth, screen.availHeight]';
    const [x = 0, y = 0, width = 0, height = 0] = await session.run<number[]>(script);
    const area = { x, y, width, height };
    const text = JSON.stringify(area);
    if (text === JSON.stringify(this.area)) return false;
    this.area = area;
    writeFileSync(this.file, text);
    return true;
  }
}
