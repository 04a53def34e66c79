// Serves the agent's files to the windows, because pages cannot send the user's session themselves. Requests by pages
// that the agent has written arrive here too. They get only pictures and frames.

import { VURaziClient } from '#main/foundation/http/client.ts'
import { CLOUDFLARE_ROUTE_IDENTIFIER, HttpHeaders } from '#main/foundation/http/headers.ts'
import { redactUrlForLog } from '#main/foundation/http/redact-url.ts'
import { taggedLog } from '#main/foundation/tagged-log.ts'
import type { BackendAccess } from '#main/session/backend-request.ts'
import type { ContentAnswer, ContentHandler, ContentRequest } from '#platform/window-types.ts'
import {
  agentPagedAssetsFromProxyUrl,
  agentQevServeFromProxyUrl,
  fromAgentFileProxyUrl,
  widgetDocFromProxyUrl,
} from '#shared/agent/file-url.ts'
import { AGENT_FILE_SCHEME, webOriginsOf } from '#shared/bridge/own-schemes.ts'
import { type FileEnvironment, type FileSource, findFileSource } from './file-source.ts'

type SchemeNeeds = Readonly<{
  auth: BackendAccess['auth']
  environment: FileEnvironment
  /** Whether the user allows pictures from the web to load by themselves. */
  loadsRemotePictures: () => boolean
}>

/** How to read a file, and how the window gets it. */
type Reading = Readonly<{
  source: FileSource
  accept: string
  headers: Readonly<Record<string, string>>
  /** The beginnings of the log lines. */
  words: Readonly<{ refused: string; failed: string }>
}>

const MOST_REDIRECTS = 5

/** Blocks all connections to and from the network. */
const WIDGET_DOC_CSP = [
  "default-src 'none'",
  "script-src 'unsafe-inline'",
  "style-src 'unsafe-inline'",
  'img-src data: blob:',
  'font-src data: blob:',
  'media-src data: blob:',
  "base-uri 'none'",
  "form-action 'none'",
].join('; ')

const NO_GUESSING = { 'X-Content-Type-Options': 'nosniff' }
const OWN_CONTENT = [...webOriginsOf(AGENT_FILE_SCHEME), 'data:', 'blob:'].join(' ')

/**
 * The headers for files that may be pages by the agent. Such a page has no origin, so that it cannot read other files
 * from here. Its requests to other servers could reveal what the agent has read, so it gets only pictures from there,
 * if the user allows that.
 */
const pageHeaders = (loadsRemotePictures: boolean) => ({
  ...NO_GUESSING,
  'Content-Security-Policy': [
    'sandbox allow-scripts allow-forms allow-modals allow-popups',
    `default-src ${OWN_CONTENT} 'unsafe-inline' 'unsafe-eval'`,
    `img-src ${OWN_CONTENT}${loadsRemotePictures ? ' https: http:' : ''}`,
  ].join('; '),
})

const log = taggedLog('[AgentFileScheme]')

/** Returns the scheme's entry for the table of the window runtime. */
export const installAgentFileProxyHandler = (needs: SchemeNeeds) => {
  const handler: ContentHandler = async request => {
    const widget = widgetDocFromProxyUrl(request.url)
    if (widget !== null) return widgetAnswer(widget)
    const reading = findReading(request.url, needs)
    if (reading) return readFile(needs, reading, request)
    log.warn('404 reason:bad_or_disallowed_url', { url: redactUrlForLog(request.url).slice(0, 120) })
    return emptyAnswer(404)
  }
  log.info('handler installed', { scheme: AGENT_FILE_SCHEME })
  return { [AGENT_FILE_SCHEME]: handler }
}

const findReading = (
  address: string,
  { environment, loadsRemotePictures }: SchemeNeeds,
): Reading | undefined => {
  const onBackend = (path: string): FileSource => ({ url: environment.getURL(path), withAuth: true })
  const asset = agentPagedAssetsFromProxyUrl(address)
  if (asset) {
    return {
      source: onBackend(asset.apiPath),
      accept: 'text/css,text/javascript,*/*',
      headers: { ...NO_GUESSING, 'Cache-Control': 'public, max-age=3600' },
      words: {
        refused: `paged_assets upstream not ok file:${asset.filename}`,
        failed: `paged_assets 502 reason:fetch_failed file:${asset.filename}`,
      },
    }
  }
  const page = agentQevServeFromProxyUrl(address)
  if (page) {
    return {
      source: onBackend(page.apiPath),
      accept: 'text/html,image/*,*/*',
      headers: pageHeaders(loadsRemotePictures()),
      words: {
        refused: `qev upstream not ok route:${page.route}`,
        failed: `qev 502 reason:fetch_failed route:${page.route}`,
      },
    }
  }
  const source = findFileSource(fromAgentFileProxyUrl(address) ?? '', environment)
  return (
    source && {
      source,
      accept: 'image/*,*/*',
      headers: pageHeaders(loadsRemotePictures()),
      words: { refused: 'upstream not ok', failed: '502 reason:fetch_failed' },
    }
  )
}

const readFile = async (
  needs: SchemeNeeds,
  { source, accept, headers, words }: Reading,
  { headers: asked, signal }: ContentRequest,
): Promise<ContentAnswer> => {
  try {
    // Players request the later parts of a file.
    const wanted = { Accept: accept, ...(asked.range && { Range: asked.range }) }
    const { ok, status, headers: given, body } = await openFile(needs, source, { headers: wanted, signal })
    if (ok && body) {
      const [start, whole] = asked.range ? body.tee() : [null, body]
      if (!start || !(await isPlaylist(start)))
        return {
          status: status === 206 ? 206 : 200,
          headers: { ...headers, ...describe(given) },
          body: whole,
        }
      await whole.cancel()
      return emptyAnswer(415)
    }
    await body?.cancel()
    log.warn(`${words.refused}`, { status })
    return emptyAnswer(status)
  } catch (error) {
    if (!signal.aborted) log.warn(words.failed, error)
    return emptyAnswer(502)
  }
}

/**
 * Whether the file is a playlist, whatever its name. Only players request parts of files, and they would also contact
 * the servers that a playlist names.
 */
const isPlaylist = async (file: ReadableStream<Uint8Array>): Promise<boolean> => {
  const reader = file.getReader()
  const { value } = await reader.read()
  // Resolves only when the other reader has finished too, so nothing waits for it.
  void reader.cancel()
  return new TextDecoder().decode(value?.subarray(0, 7)) === '#EXTM3U'
}

type Asked = Readonly<{ headers: Readonly<Record<string, string>>; signal: AbortSignal }>

/** Follows redirects itself, because for each address it has to be decided whether it gets the session. */
const openFile = async ({ auth, environment }: SchemeNeeds, first: FileSource, asked: Asked) => {
  let source = first
  for (let redirects = 0; redirects <= MOST_REDIRECTS; redirects++) {
    const { url, withAuth } = source
    const client = new VURaziClient(
      {
        withAuth,
        withStandardHeaders: false,
        redirect: 'manual',
        headers: withAuth ? { [HttpHeaders.ROUTE_IDENTIFIER]: CLOUDFLARE_ROUTE_IDENTIFIER } : {},
      },
      auth,
    )
    const answer = await client.stream(url, { method: 'GET', ...asked })
    const target = answer.status >= 300 && answer.status < 400 && answer.headers.get('Location')
    if (!target) return answer
    await answer.body?.cancel()
    const next = new URL(target, url).href
    source = findFileSource(next, environment) ?? { url: next, withAuth: false }
  }
  throw new Error('The file is redirected again and again')
}

/** The headers of the file that the window gets. */
const describe = (given: Headers): Record<string, string> => {
  const type = given.get('Content-Type') ?? 'application/octet-stream'
  const [range, length] = [given.get('Content-Range'), given.get('Content-Length')]
  // The length counts compressed bytes, which are decompressed on the way.
  const isPacked = given.has('Content-Encoding')
  return {
    'Content-Type': type,
    ...(range && { 'Content-Range': range, 'Accept-Ranges': 'bytes' }),
    ...(length && !isPacked && { 'Content-Length': length }),
  }
}

const widgetAnswer = (html: string): ContentAnswer => ({
  status: 200,
  headers: {
    'Content-Type': 'text/html; charset=utf-8',
    'Content-Security-Policy': WIDGET_DOC_CSP,
    // The policy does not cover WebRTC, which could reach any server.
    'Connection-Allowlist': '()',
  },
  body: Buffer.from(html),
})

const emptyAnswer = (status: number): ContentAnswer => ({ status, headers: {}, body: null })
