// The functions with which the bridge table is written, and the types derived from that table.

// oxlint-disable-next-line typescript/no-explicit-any -- the only type that every signature fits
type Signature = (...args: any[]) => unknown;
type Carried<T> = () => T | undefined;

/** Carries a type into the table: `call('app:get-version', type<() => string>)`. */
export const type = <T>(): T | undefined => undefined;

/** The page calls and waits for the main process's answer. */
export interface Call<Channel extends string = string, F extends Signature = Signature> {
  kind: 'call';
  channel: Channel;
  /** Defaults for arguments that are absent or null, by position. */
  absent?: Record<number, unknown>;
  /** A falsy argument is left out altogether. */
  dropFalsy?: boolean;
  signature?: F;
}
/** The page sends a message and gets no answer. */
export interface Post<Channel extends string = string, F extends Signature = Signature> {
  kind: 'post';
  channel: Channel;
  /** Several arguments are sent as one record with these fields. */
  pack?: string[];
  signature?: F;
}
/** The main process sends the page a message. */
export interface Event<Channel extends string = string, Payload = unknown> {
  kind: 'event';
  channel: Channel;
  payload?: Payload;
}
/** A value that the page has from its start, without a call. */
export interface Constant<Value = unknown> {
  kind: 'constant';
  name: string;
  value?: Value;
}
/** Gives the path of a dropped or chosen file, at once instead of as a promise. */
export interface PathOfFile {
  kind: 'path-of-file';
}
export type Member = Call | Post | Event | Constant | PathOfFile;
export interface Members {
  readonly [name: string]: Member | Members;
}

export const call = <const Channel extends string, F extends Signature>(
  channel: Channel,
  _signature: Carried<F>,
  shape: Pick<Call, 'absent' | 'dropFalsy'> = {},
): Call<Channel, F> => ({ kind: 'call', channel, ...shape });

export const post = <const Channel extends string, F extends Signature>(
  channel: Channel,
  _signature: Carried<F>,
  pack?: string[],
): Post<Channel, F> => ({ kind: 'post', channel, pack });

export const event = <const Channel extends string, Payload = void>(
  channel: Channel,
  _payload?: Carried<Payload>,
): Event<Channel, Payload> => ({ kind: 'event', channel });

export const constant = <Value>(name: string, _value: Carried<Value>): Constant<Value> => ({ kind: 'constant', name });

type Asked<F extends Signature> = (...args: Parameters<F>) => Promise<Awaited<ReturnType<F>>>;
type Listener<Payload> = [Payload] extends [void] ? () => unknown : (payload: Payload) => unknown;

/** The object that a page sees for a table of members. */
export type PageObject<Table> = {
  readonly [Name in keyof Table]: Table[Name] extends Call<string, infer F>
    ? Asked<F>
    : Table[Name] extends Post<string, infer F>
      ? F
      : Table[Name] extends Event<string, infer Payload>
        ? (listener: Listener<Payload>) => () => void
        : Table[Name] extends Constant<infer Value>
          ? Value
          : Table[Name] extends PathOfFile
            ? (file: File) => string
            : PageObject<Table[Name]>;
};

/** Every member of a table, whatever its depth. */
export type Flat<Table> = Table extends Member ? Table : { [Name in keyof Table]: Flat<Table[Name]> }[keyof Table];
