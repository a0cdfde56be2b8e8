/**
 * Shows a file's path in one line. If it is too long, the folders are cut first, at their start. Folders with almost no
 * room left wrap to a second line, which is hidden.
 */
export function PathLabel({ path }: { path: string }) {
  const nameStart = path.lastIndexOf('/') + 1;
  return (
    <span className="flex h-[1lh] min-w-0 flex-1 flex-row-reverse flex-wrap justify-end overflow-hidden">
      <span className="order-2 max-w-max flex-[1_1_3rem] truncate [direction:rtl]">
        <bdi>{path.slice(0, nameStart)}</bdi>
      </span>
      <span className="order-1 max-w-full flex-none truncate">{path.slice(nameStart)}</span>
    </span>
  );
}
