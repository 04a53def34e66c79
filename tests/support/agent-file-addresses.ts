// Addresses that a window writes and the main process reads. Both must parse them in the same way, so the tests in Node
// and in the browser share this table.

import {
  agentPagedAssetsFromProxyUrl,
  agentQevServeFromProxyUrl,
  fromAgentFileProxyUrl,
  toAgentFileProxyUrl,
  toAgentQevServeUrl,
  toWidgetDocUrl,
  widgetDocFromProxyUrl,
} from '#shared/agent/file-url.ts'
import { fromWebAddress, toWebAddress } from '#shared/bridge/own-schemes.ts'

const SERVE = '/api/agent_sandbox/serve'
const SLIDE_HOST = 'vedovud-agent-file://qev-slide_serve'

/** Returns the address as a frame would request it, after the browser has parsed it. */
const throughFrame = (address: string): string => fromWebAddress(new URL(toWebAddress(address)).href)

const readFile = (address: string) => {
  const proxied = toAgentFileProxyUrl(address)
  return proxied && fromAgentFileProxyUrl(throughFrame(proxied))
}

const readServed = (path: string) => {
  const served = toAgentQevServeUrl(path)
  return served && agentQevServeFromProxyUrl(throughFrame(served))?.apiPath
}

const readWidget = (html: string) => {
  const address = toWidgetDocUrl(html)
  return address && widgetDocFromProxyUrl(throughFrame(address))
}

/** Reads all addresses, and returns each with its result and the expected one. */
export const readAgentFileAddresses = () => {
  const files: Record<string, string> = {
    'https://a.blob.core.windows.net/c/Größe 1.pdf?sig=a%2Bb&x=1#2':
      'https://a.blob.core.windows.net/c/Gr%C3%B6%C3%9Fe%201.pdf?sig=a%2Bb&x=1#2',
    ' http://127.0.0.1:4870/api/files/s/1 ': 'http://127.0.0.1:4870/api/files/s/1',
    '': '',
    'file:///etc/passwd': '',
    '/api/files/s/1': '',
    'https://ada:secret@viriroro.example/api/files/s/1': '',
  }
  const same = Symbol()
  const served: Record<string, string | typeof same> = {
    [`${SERVE}/p1/slide_serve/Plan.slides/slides/01.html`]: same,
    [`${SERVE}/p%2F1/slide_serve/a/Gr%C3%B6%C3%9Fe%20%5B1%5D.slides/a%2Fb.html?v=7%20%26%20x`]: same,
    [`https://www.viriroro.example${SERVE}/p1/doc_serve/Notes.doc/index.html?v=3&t=1`]: `${SERVE}/p1/doc_serve/Notes.doc/index.html?v=3`,
    '': '',
    [`${SERVE}//slide_serve/a.slides/1.html`]: '',
    [`${SERVE}/p1/slide_serve/notes/1.html`]: '',
    [`${SERVE}/p1/slide_serve/a.doc/1.html`]: '',
    [`${SERVE}/p1/slide_serve/a.slides`]: '',
    [`${SERVE}/p1/other_serve/a.slides/1.html`]: '',
    [`${SERVE}/p1/slide_serve/a.slides/100%25.html`]: '',
    [`${SERVE}/p1/slide_serve/a.slides/%252E%252E/b.html`]: '',
    [`${SERVE}/p1/slide_serve/a.slides/../../../delete`]: '',
    '/api/project/delete?id=p1': '',
  }
  const assets: Record<string, string | undefined> = {
    '/static/paged/deck.css': '/static/paged/deck.css',
    '/static/paged/paged.js?v=a%20b': '/static/paged/paged.js?v=a%20b',
    '/static/paged/other.css': undefined,
    '/static/paged/..%2Fdeck.css': undefined,
    '/static/paged/x/deck.css': undefined,
  }
  const documents = ['<p>Größe \u{1F600}</p>\n', 'x'.repeat(1_400_000), 'x'.repeat(1_600_000)]
  return [
    ...Object.entries(files).map(([asked, wanted]) => [asked, readFile(asked), wanted]),
    ...Object.entries(served).map(([asked, wanted]) => [
      asked,
      readServed(asked),
      wanted === same ? asked : wanted,
    ]),
    ...Object.entries(assets).map(([asked, wanted]) => [
      asked,
      agentPagedAssetsFromProxyUrl(throughFrame(SLIDE_HOST + asked))?.apiPath,
      wanted,
    ]),
    ...documents.map((html, index) => [`document ${index}`, readWidget(html), index < 2 ? html : '']),
  ].map(([asked, found, wanted]) => ({ asked, found, wanted }))
}
