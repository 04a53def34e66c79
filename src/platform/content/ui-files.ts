/*
 * Turns the path of an address into a file below a folder, and answers with its bytes, a content
 * type chosen by extension and a caching rule. A path that names no file becomes a 404 answer;
 * other read errors reach the caller.
 */
import { readFile } from 'node:fs/promises'
import { extname, join, normalize } from 'node:path'

const CONTENT_TYPES: Readonly<Record<string, string>> = {
  '.css': 'text/css; charset=utf-8',
  '.html': 'text/html; charset=utf-8',
  '.ico': 'image/x-icon',
  '.jpg': 'image/jpeg',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json',
  '.mjs': 'text/javascript; charset=utf-8',
  '.mp3': 'audio/mpeg',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.ttf': 'font/ttf',
  '.wasm': 'application/wasm',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
}

type FileAnswer = Readonly<{ status: number; headers: Readonly<Record<string, string>>; body: Buffer | null }>

const NOT_FOUND: FileAnswer = { status: 404, headers: {}, body: null }

/** The folder of the built parts, whose names change with their content. */
const PARTS = '/assets/'

/** Returns the built file for an address below the UI's origin. Nothing outside the folder is reachable. */
export const readUiFile = async (folder: string, address: string): Promise<FileAnswer> => {
  const { pathname } = new URL(address)
  // Decoded first, so that encoded dots and slashes are resolved too: `/a/%2e%2e%2fb.js` becomes
  // `/b.js`. The leading slash stops `..` from climbing above the root.
  const path = normalize(decodeURIComponent(pathname))
  try {
    return {
      status: 200,
      headers: {
        'Content-Type': CONTENT_TYPES[extname(path)] ?? 'application/octet-stream',
        'Cache-Control': pathname.startsWith(PARTS) ? 'public, max-age=31536000, immutable' : 'no-store',
        'X-Content-Type-Options': 'nosniff',
      },
      body: await readFile(join(folder, path)),
    }
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException
    // ENOTDIR means that the path goes on below a file, as in `/index.html/x`.
    if (code === 'ENOENT' || code === 'EISDIR' || code === 'ENOTDIR') return NOT_FOUND
    throw error
  }
}
