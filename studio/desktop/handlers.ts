// Everything that answers a page, registered once and in a fixed order.
//
// A module with channels of its own exports `register…Handlers(runtime: DesktopRuntime, …)`. It calls
// `runtime.channels.handle('area:verb-noun', (from, …) => …)` for each channel, whose types come from the table in
// bridge/channels.ts, and is called below at its place. `from` is the window that asks: answer its page alone with
// `from.send(event, payload)`, and end its work on `from.on('closed', …)`. A handler that throws rejects the call.
import type { DesktopRuntime } from './runtime/index.ts';

export function registerHandlers(runtime: DesktopRuntime): void {
  const { app, channels } = runtime;
  channels.handle('app:get-version', () => app.version);
}
