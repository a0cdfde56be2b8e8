import { once } from 'node:events';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { WebSocket } from 'ws';
import { Loopback, PAGE_ORIGIN } from './loopback.ts';

const loopback = new Loopback();
beforeAll(() => loopback.listen());
afterAll(() => loopback.close());

test('another program gets no file, and no bridge without a ticket from the studio page', async () => {
  loopback.handle('films', () => ({ status: 200, body: 'secret' }));
  const ticket = loopback.ticket((socket) => socket.send('hello'));
  const { host } = new URL(ticket);
  const headers = { 'x-runtime-key': '00'.repeat(32) };
  for (const options of [{}, { headers }]) {
    expect((await fetch(`http://${host}/films/local/a`, options)).status).toBe(403);
  }
  const open = (address: string, origin: string) =>
    once(new WebSocket(address, { origin }), 'message').then(
      ([data]) => String(data),
      () => 'refused',
    );
  expect(await open(ticket, 'http://player.films.localhost')).toBe('refused');
  expect(await open(`ws://${host}/guess`, PAGE_ORIGIN)).toBe('refused');
  expect(await open(ticket, PAGE_ORIGIN)).toBe('hello');
  loopback.revoke(ticket);
  expect(await open(ticket, PAGE_ORIGIN)).toBe('refused');
});

test('only the exact names of our addresses are ours', () => {
  const ours = ['films://local/a.mp4', 'http://local.films.localhost/a', `${PAGE_ORIGIN}/index.html`];
  const others = [
    'http://local.films.localhost.evil.example/a',
    'https://a.example/films://local/a',
    'page://studio/index.html',
    'http://studio.page.localhost/',
    'http://studio.localhost:8080/',
    'http://studio.localhost.evil.example/',
  ];
  expect([...ours, ...others].filter((address) => loopback.isOurs(address))).toEqual(ours);
});
