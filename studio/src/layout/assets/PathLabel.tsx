/** A file's path in one line. Where that is too long, the folders are cut at their beginning: the name tells more. */
export function PathLabel({ path }: { path: string }) {
  const nameStart = path.lastIndexOf('/') + 1;
  return (
    <span className="flex min-w-0 flex-1">
      <span className="truncate [direction:rtl]">
        <bdi>{path.slice(0, nameStart)}</bdi>
      </span>
      <span className="max-w-full flex-none truncate">{path.slice(nameStart)}</span>
    </span>
  );
}
