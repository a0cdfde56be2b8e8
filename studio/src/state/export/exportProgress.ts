/** What the export dialog shows while a build or a bundle is made. */
export interface ExportProgressEvent {
  stage: 'scanning_assets' | 'exporting_assets' | 'remapping_index' | 'packaging_bundle' | 'writing_disk' | 'done';
  percent: number;
  title: string;
  detail?: string | undefined;
  /** See `PackagingProgressEvent`. */
  buildsLauncher?: boolean;
  current?: number;
  total?: number;
  currentFile?: string | undefined;
}

export type ReportProgress = (event: ExportProgressEvent) => void;

/** Converts the progress of one step (0 to 1) to the overall percent. The step covers the span from `from` to `to`. */
export function percentWithin([from, to]: readonly [number, number], fraction: number): number {
  return Math.min(to, Math.max(from, from + Math.round((to - from) * fraction)));
}
