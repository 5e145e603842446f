// Serves the page and its line to the back end on the loopback, to the windows of this start only. A request
// needs a cookie that only our browser has, and comes from our own page or from nowhere; the line also needs
// the key of its window. The browser knows the server by fixed names that only it resolves, so that the page
// keeps its stored settings although the port changes with every start.
import { randomBytes, timingSafeEqual } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { extname, join, normalize, sep } from 'node:path';
import type { Duplex } from 'node:stream';
import type { WebSocket, WebSocketServer } from 'ws';
import { PAGE_HOST, servedFiles } from '../channels.ts';
import { reportRequest } from '../request-filter.ts';

/** Self-contained documents stand on a site of their own, and so in a process of their own. */
export const DOCUMENT_HOST = 'document.localhost';

/**
 * The browser comes up with this address, before it knows the cookie or we know the window. It is the one that a
 * main window usually wants; for another one the browser is sent on.
 */
export const FIRST_ADDRESS = `http://${PAGE_HOST}/index.html?window=first`;

const COOKIE = 'window';
const LARGEST_MESSAGE = 2 ** 31;
const LARGEST_REPORT = 64 * 1024;

const PAGE_POLICY = [
  "default-src 'none'",
  "script-src 'self' 'wasm-unsafe-eval'",
  "worker-src 'self' blob:",
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data: blob:",
  "font-src 'self' data: blob:",
  "media-src 'self' blob:",
  "connect-src 'self' data: blob:",
  "frame-src 'self' blob:",
  "base-uri 'none'",
  "form-action 'none'",
  "frame-ancestors 'self'",
  'report-uri /refused',
].join('; ');
const DOCUMENT_POLICY =
  "default-src 'none'; style-src 'unsafe-inline'; img-src data:; frame-ancestors 'none'";

const CONTENT_TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.md': 'text/markdown; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.ttf': 'font/ttf',
  '.wasm': 'application/wasm',
  '.pdf': 'application/pdf',
};

/** What the server has to know of a window. */
export interface ServedWindow {
  /** Shown by the window's page when it opens its line. */
  readonly key: string;
  /** Settles when the browser side of the window is set up; then it may have its first document. */
  readonly isSetUp: Promise<void>;
  /** Where the first document stands. */
  readonly firstAddress: string;
  /** The inline document, when the window shows one. */
  readonly document: string | undefined;
  readonly icon: string | undefined;
  onLink(address: string): void;
  onLine(socket: WebSocket): void;
}

export class PageServer {
  readonly secret = randomBytes(32).toString('hex');
  readonly windows = new Map<number, ServedWindow>();
  #firstWindow: Promise<ServedWindow>;
  #announceFirst!: (window: ServedWindow) => void;
  /** Origins of a development server that windows load their page from. */
  readonly guestOrigins = new Set<string>();
  #folder: string;
  #server: Server;
  /** Loaded while the browser starts. */
  #sockets: Promise<WebSocketServer> | undefined;
  /** The first page has come through to us, so that everybody has the cookie now who should. */
  #hasFirstPage = false;
  /** Opens the page in a browser that we don't steer, once. */
  #signInKey: string | undefined;

  constructor(folder: string) {
    this.#folder = folder;
    this.#firstWindow = new Promise((resolve) => {
      this.#announceFirst = resolve;
    });
    this.#server = createServer((request, response) => {
      this.#answer(request, response).catch(() => {
        if (!response.headersSent) response.writeHead(500);
        response.end();
      });
    });
    this.#server.on('upgrade', (request, socket, head) => {
      // Any program may knock and hang up; without a listener that would be our own uncaught error.
      socket.on('error', () => socket.destroy());
      this.#openLine(request, socket, head).catch(() => socket.destroy());
    });
  }

  async listen(): Promise<void> {
    await new Promise<void>((resolve, reject) => {
      this.#server.once('error', reject);
      this.#server.listen(0, '127.0.0.1', resolve);
    });
  }

  addWindow(id: number, window: ServedWindow): void {
    this.windows.set(id, window);
    this.#announceFirst(window);
  }

  prepareLines(): void {
    const options = { noServer: true, perMessageDeflate: false, maxPayload: LARGEST_MESSAGE };
    this.#sockets ??= import('ws').then((ws) => new ws.WebSocketServer(options));
  }

  get port(): number {
    return (this.#server.address() as AddressInfo).port;
  }

  /** Ties names and port together in the browser, and nothing else to anything: it reaches no other host. */
  hostRules(): string {
    const ours = [PAGE_HOST, DOCUMENT_HOST].map((host) => `MAP ${host}:80 127.0.0.1:${this.port}`);
    return [...ours, 'EXCLUDE localhost', 'EXCLUDE 127.0.0.1', 'MAP * ~NOTFOUND'].join(',');
  }

  cookies() {
    return [PAGE_HOST, DOCUMENT_HOST].map((host) => ({
      name: COOKIE,
      value: this.secret,
      url: `http://${host}/`,
      httpOnly: true,
      sameSite: 'Strict' as const,
    }));
  }

  /** A link that opens the page in any browser on this machine; it works once. */
  signInLink(): string {
    this.#signInKey = randomBytes(32).toString('hex');
    return `http://127.0.0.1:${this.port}/sign-in?key=${this.#signInKey}`;
  }

  #isOwnHost(host: string | undefined): boolean {
    return host === PAGE_HOST || (this.#signInKey !== undefined && host === `127.0.0.1:${this.port}`);
  }

  /** From a page of ours, or typed, or opened by the browser itself; never from another site. */
  #comesFromUs({ headers }: IncomingMessage): boolean {
    const isOwnOrigin = headers.origin === undefined || headers.origin === `http://${headers.host}`;
    const site = headers['sec-fetch-site'];
    return isOwnOrigin && (site === undefined || site === 'same-origin' || site === 'none');
  }

  #hasCookie({ headers }: IncomingMessage): boolean {
    const cookies = (headers.cookie ?? '').split(/; */);
    return cookies.some((cookie) => isSame(cookie, `${COOKIE}=${this.secret}`));
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const url = new URL(request.url ?? '/', 'http://server');
    const [, area, name = ''] = url.pathname.split('/');
    response.setHeader('X-Content-Type-Options', 'nosniff');
    response.setHeader('Referrer-Policy', 'no-referrer');
    response.setHeader('Cache-Control', 'no-store');
    if (area === 'sign-in' && request.headers.host === `127.0.0.1:${this.port}`) {
      this.#signIn(url.searchParams.get('key'), response);
      return;
    }
    if (!this.#hasFirstPage && `http://${request.headers.host}${request.url}` === FIRST_ADDRESS) {
      await this.#answerFirst(url.pathname, request, response);
      return;
    }
    const isGuest = area === 'file' && this.guestOrigins.has(request.headers.origin ?? '');
    if (!isGuest && (!this.#comesFromUs(request) || !this.#hasCookie(request))) {
      response.writeHead(403).end();
      return;
    }
    if (request.headers.host === DOCUMENT_HOST) {
      await this.#answerDocument(area, this.windows.get(Number(name)), url, response);
      return;
    }
    if (!this.#isOwnHost(request.headers.host)) {
      response.writeHead(403).end();
      return;
    }
    response.setHeader('Content-Security-Policy', PAGE_POLICY);
    if (request.method === 'POST' && area === 'refused') {
      await reportRefused(request);
      response.writeHead(204).end();
    } else if (request.method !== 'GET') {
      response.writeHead(405).end();
    } else if (area === 'window') {
      const window = this.windows.get(Number(name));
      await window?.isSetUp;
      response.writeHead(window ? 302 : 404, window && { Location: window.firstAddress }).end();
    } else if (area === 'file') {
      if (isGuest) response.setHeader('Access-Control-Allow-Origin', request.headers.origin!);
      await sendFile(servedFiles.get(name), response);
    } else if (area === 'favicon.ico') {
      await sendFile([...this.windows.values()].find((window) => window.icon)?.icon, response);
    } else {
      // A window opens with its page; what the page needs to find there is set up meanwhile.
      await this.windows.get(Number(url.searchParams.get('window')))?.isSetUp;
      await this.#answerPageFile(url.pathname, request, response);
    }
  }

  async #answerFirst(path: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
    const window = await this.#firstWindow;
    await window.isSetUp;
    if (new URL(path, FIRST_ADDRESS).href === window.firstAddress) {
      response.setHeader('Content-Security-Policy', PAGE_POLICY);
      await this.#answerPageFile(path, request, response);
    } else {
      response.writeHead(302, { Location: window.firstAddress }).end();
    }
  }

  async #answerDocument(
    area: string | undefined,
    window: ServedWindow | undefined,
    url: URL,
    response: ServerResponse,
  ): Promise<void> {
    response.setHeader('Content-Security-Policy', DOCUMENT_POLICY);
    if (!window?.document) {
      response.writeHead(404).end();
    } else if (area === 'link') {
      // No content: the document stays, and the back end decides what the link means.
      response.writeHead(204).end();
      window.onLink(url.searchParams.get('to') ?? '');
    } else {
      await window.isSetUp;
      response.writeHead(200, { 'Content-Type': CONTENT_TYPES['.html'] });
      response.end(linksToUs(window.document, url.pathname.replace(/^\/[^/]*/, '/link')));
    }
  }

  async #answerPageFile(path: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
    const file = join(this.#folder, normalize(decodeURIComponent(path)));
    const info = file.startsWith(this.#folder + sep) ? await stat(file).catch(() => undefined) : undefined;
    if (!info?.isFile()) {
      response.writeHead(404).end();
      return;
    }
    // The build names these after their content, so the browser may keep them with their compiled code.
    const isNamedByContent = path.startsWith('/assets/');
    const tag = `"${info.mtimeMs.toString(36)}-${info.size.toString(36)}"`;
    response.setHeader('Cache-Control', isNamedByContent ? 'max-age=31536000, immutable' : 'no-cache');
    response.setHeader('ETag', tag);
    if (request.headers['if-none-match'] === tag) {
      response.writeHead(304).end();
      return;
    }
    const content = await readFile(file);
    response.writeHead(200, { 'Content-Type': contentType(file), 'Content-Length': content.length });
    response.end(content);
  }

  #signIn(key: string | null, response: ServerResponse): void {
    const window = this.windows.values().next().value;
    if (!this.#signInKey || !key || !isSame(key, this.#signInKey) || !window) {
      response.writeHead(403, { 'Content-Type': 'text/plain; charset=utf-8' });
      response.end('This link has been used. Start the application again for a new one.');
      return;
    }
    this.#signInKey = '';
    const nonce = randomBytes(16).toString('hex');
    response.writeHead(200, {
      'Content-Type': CONTENT_TYPES['.html'],
      'Content-Security-Policy': `default-src 'none'; script-src 'nonce-${nonce}'`,
      'Set-Cookie': `${COOKIE}=${this.secret}; HttpOnly; SameSite=Strict; Path=/`,
    });
    const next = JSON.stringify([window.key, window.firstAddress]);
    // The key stays with this one tab, also when it reloads.
    response.end(
      `<!doctype html><script nonce="${nonce}">const [key, address] = ${next}; ` +
        "sessionStorage.setItem('line-key', key); location.replace(address);</script>",
    );
  }

  async #openLine(request: IncomingMessage, socket: Duplex, head: Buffer): Promise<void> {
    const url = new URL(request.url ?? '/', 'http://server');
    const key = url.searchParams.get('key') ?? '';
    const window = [...this.windows.values()].find((item) => isSame(item.key, key));
    const isGuest = this.guestOrigins.has(request.headers.origin ?? '');
    const isOurPage =
      request.headers.origin !== undefined && this.#comesFromUs(request) && this.#hasCookie(request);
    if (
      !window ||
      url.pathname !== '/line' ||
      !this.#isOwnHost(request.headers.host) ||
      !(isOurPage || isGuest)
    ) {
      socket.end('HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n');
      return;
    }
    this.#hasFirstPage = true;
    this.prepareLines();
    const sockets = await this.#sockets;
    sockets?.handleUpgrade(request, socket, head, (line) => window.onLine(line));
  }
}

function isSame(given: string, secret: string): boolean {
  const [left, right] = [Buffer.from(given), Buffer.from(secret)];
  return left.length === right.length && timingSafeEqual(left, right);
}

function contentType(file: string): string {
  return CONTENT_TYPES[extname(file).toLowerCase()] ?? 'application/octet-stream';
}

async function sendFile(file: string | undefined, response: ServerResponse): Promise<void> {
  const info = file ? await stat(file).catch(() => undefined) : undefined;
  if (!file || !info?.isFile()) {
    response.writeHead(404).end();
    return;
  }
  response.writeHead(200, { 'Content-Type': contentType(file), 'Content-Length': info.size });
  createReadStream(file)
    .on('error', () => response.destroy())
    .pipe(response);
}

/** Links of a document lead to the server, which passes on where they wanted to go: `href="mailto:..."`. */
function linksToUs(html: string, path: string): string {
  return html.replace(
    /(<a\s[^>]*?href=")([a-z][\w+.-]*:[^"]*)"/gi,
    (_all, start: string, address: string) => {
      const plain = address.replaceAll('&amp;', '&');
      return `${start}${path}?to=${encodeURIComponent(plain)}"`;
    },
  );
}

/** The browser tells of every request that the page's policy refused. */
async function reportRefused(request: IncomingMessage): Promise<void> {
  let text = '';
  for await (const part of request) {
    text += part;
    if (text.length > LARGEST_REPORT) return;
  }
  const report = (JSON.parse(text) as { 'csp-report'?: Record<string, string> })['csp-report'];
  const url = report?.['blocked-uri'] ?? '';
  if (/^(?:https?|wss?):/i.test(url)) {
    const directive = report?.['effective-directive'] ?? '';
    reportRequest({ url, method: 'GET', resourceType: directive.replace(/-src.*$/, '') });
  }
}
