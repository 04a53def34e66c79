// The addresses under which a window gets files of the agent. The main process answers them, since only it has the
// user's session. Each form has its writer and its reader here. Frames and `fetch` take them through `toWebAddress`.

import { AGENT_FILE_SCHEME } from '#shared/bridge/own-schemes.ts'
import { decodeBase64Url, decodePercent, encodeBase64Url } from '#shared/mail/attachment-url.ts'

/** "slide_serve" has the pages of slide decks, "doc_serve" those of documents. */
export type QevServeRoute = 'slide_serve' | 'doc_serve'

export type QevServeRequest = Readonly<{
  route: QevServeRoute
  projectId: string
  /** Path inside the project. */
  repoPath: string
  /** Empty when the address names no revision. */
  rev: string
  /** Path on the backend. */
  apiPath: string
}>

export type PagedAssetRequest = Readonly<{ filename: string; rev: string; apiPath: string }>

export const QEV_SERVE_BASE = '/api/agent_sandbox/serve'
export const PAGED_ASSETS_PREFIX = '/static/paged/'

const FILE_HOST = 'file'
const WIDGET_HOST = 'widget'
const QEV_SERVE_HOSTS: ReadonlyMap<string, QevServeRoute> = new Map([
  ['qev-slide_serve', 'slide_serve'],
  ['qev-doc_serve', 'doc_serve'],
])
/** Each route serves only files in a folder with this ending. */
const FOLDER_ENDINGS: Readonly<Record<QevServeRoute, string>> = { slide_serve: '.slides', doc_serve: '.doc' }

/** Scripts and styles that the pages of all decks and documents load. */
const PAGED_ASSETS: ReadonlySet<string> = new Set(['paged.css', 'paged.js', 'deck.css', 'deck.js'])

const LONGEST_ADDRESS = 2_000_000
const LONGEST_REPO_PATH = 1024

// --- A file by its download address

/** Returns an empty text for anything but a web address. */
export const toAgentFileProxyUrl = (address: string | null | undefined): string => {
  const target = webAddressOf(address)
  return target ? withinLength(`${AGENT_FILE_SCHEME}://${FILE_HOST}/${encodeBase64Url(target)}`) : ''
}

/** Returns the file's own address. The caller decides whether it may be read. */
export const fromAgentFileProxyUrl = (address: string): string | null => {
  const encoded = pathOn(FILE_HOST, address)
  return encoded === null ? null : webAddressOf(decodeBase64Url(encoded))
}

const webAddressOf = (address: string | null | undefined): string | null => {
  const url = URL.parse(address?.trim() ?? '')
  return url && ['https:', 'http:'].includes(url.protocol) && !url.username && !url.password ? url.href : null
}

// --- A widget, whose whole document travels in the address

/** Returns an empty text when the document is too long. */
export const toWidgetDocUrl = (html: string): string =>
  withinLength(`${AGENT_FILE_SCHEME}://${WIDGET_HOST}/${encodeBase64Url(html)}`)

export const widgetDocFromProxyUrl = (address: string): string | null => {
  const encoded = pathOn(WIDGET_HOST, address)
  return encoded ? decodeBase64Url(encoded) : null
}

// --- Pages of slide decks and documents

/** Takes the path under which the backend serves a page. Returns an empty text for any other path. */
export const toAgentQevServeUrl = (servePath: string | null | undefined): string => {
  const url = servePath ? URL.parse(servePath, 'https://backend.invalid') : null
  if (!url?.pathname.startsWith(`${QEV_SERVE_BASE}/`)) return ''
  const [encodedId = '', route = '', ...rest] = url.pathname.slice(QEV_SERVE_BASE.length + 1).split('/')
  const projectId = decodePercent(encodedId)
  const encodedPath = rest.join('/')
  if (!projectId || !isServeRoute(route) || decodeServedPath(route, encodedPath) === null) return ''
  const place = `${encodeURIComponent(projectId)}/${encodedPath}${revisionQuery(revisionOf(url))}`
  return withinLength(`${AGENT_FILE_SCHEME}://qev-${route}/${place}`)
}

export const agentQevServeFromProxyUrl = (address: string): QevServeRequest | null => {
  const url = parseOwnAddress(address)
  const route = QEV_SERVE_HOSTS.get(url?.host ?? '')
  if (!url || !route) return null
  const [encodedId = '', ...rest] = url.pathname.slice(1).split('/')
  const projectId = decodePercent(encodedId)
  const encodedPath = rest.join('/')
  const repoPath = decodeServedPath(route, encodedPath)
  if (!projectId || repoPath === null) return null
  const rev = revisionOf(url)
  const place = `${encodeURIComponent(projectId)}/${route}/${encodedPath}`
  return { route, projectId, repoPath, rev, apiPath: `${QEV_SERVE_BASE}/${place}${revisionQuery(rev)}` }
}

/** Pages load these files by a path from the root, so the requests come to the same hosts. */
export const agentPagedAssetsFromProxyUrl = (address: string): PagedAssetRequest | null => {
  const url = parseOwnAddress(address)
  if (!url || !QEV_SERVE_HOSTS.has(url.host) || !url.pathname.startsWith(PAGED_ASSETS_PREFIX)) return null
  const filename = decodePercent(url.pathname.slice(PAGED_ASSETS_PREFIX.length))
  if (filename === null || !PAGED_ASSETS.has(filename)) return null
  const rev = revisionOf(url)
  return { filename, rev, apiPath: PAGED_ASSETS_PREFIX + filename + revisionQuery(rev) }
}

/** Whether a path, percent-encoded or not, stays inside its project. */
export const isSafeRepoPath = (path: string): boolean => {
  if (path.length > LONGEST_REPO_PATH || hasForbiddenSign(path)) return false
  if (path.split('/').some(segment => segment === '' || isDots(segment))) return false
  const decoded = decodePercent(path)
  // An encoded slash is part of a name.
  return decoded !== null && !hasForbiddenSign(decoded) && !decoded.split('/').some(isDots)
}

export const isRouteScopedPath = (route: QevServeRoute, repoPath: string): boolean =>
  repoPath
    .split('/')
    .slice(0, -1)
    .some(folder => folder.endsWith(FOLDER_ENDINGS[route]))

/**
 * Decodes a path, or returns null when the route does not serve it. The backend decodes it once more, so
 * both forms must be safe.
 */
const decodeServedPath = (route: QevServeRoute, encodedPath: string): string | null => {
  const repoPath = isSafeRepoPath(encodedPath) ? decodePercent(encodedPath) : null
  return repoPath !== null && isSafeRepoPath(repoPath) && isRouteScopedPath(route, repoPath) ? repoPath : null
}

const isServeRoute = (route: string): route is QevServeRoute => Object.hasOwn(FOLDER_ENDINGS, route)
const isDots = (segment: string): boolean => segment === '.' || segment === '..'
const hasForbiddenSign = (path: string): boolean => /[\u0000-\u001f\u007f\\:]/.test(path)

const revisionOf = (url: URL): string => url.searchParams.get('v') ?? ''
const revisionQuery = (rev: string): string => (rev ? `?v=${encodeURIComponent(rev)}` : '')

// --- All forms

/** Returns an empty text for an address that is too long for the browser. */
const withinLength = (address: string): string => (address.length <= LONGEST_ADDRESS ? address : '')

const parseOwnAddress = (address: string): URL | null => {
  const url = URL.parse(address)
  return url?.protocol === `${AGENT_FILE_SCHEME}:` ? url : null
}

const pathOn = (host: string, address: string): string | null => {
  const url = parseOwnAddress(address)
  return url?.host === host ? url.pathname.slice(1) : null
}
