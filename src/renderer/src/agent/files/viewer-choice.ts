// Which viewer shows a file of the agent.

import { type Component, defineAsyncComponent } from 'vue'
import { QorcalCard } from '#renderer/calendar/action-card.ts'
import { appPreferences } from '#renderer/core/preferences/preferences.ts'
import { toAgentFileProxyUrl } from '#shared/agent/file-url.ts'
import { isLiveDeckActiveFor } from '../decks/live-slides.ts'
import type { AgentPaneFile, LiveDeck } from '../session/types.ts'
import { lastPathSegment } from '../steps/tool-call.ts'
import type { AgentFileSource } from './fetch-file.ts'
import { type PreviewType, previewType } from './file-kind.ts'

type ShownFile = Readonly<{
  file: AgentPaneFile
  type: PreviewType
  /** Without its folders. */
  name: string
  /** Empty when it was opened without its text. */
  content: string
  /** From which the window can load it. Empty when it cannot. */
  address: string
  showSource: boolean
  /** The slides that the agent is making beside it. */
  liveDeck: LiveDeck | null
}>

type Viewer = Readonly<{
  suits: (shown: ShownFile) => boolean
  component: Component
  /** What the viewer gets as its properties. */
  inputs: (shown: ShownFile) => Readonly<Record<string, unknown>>
}>

const PlainText = defineAsyncComponent(() => import('#renderer/components/documents/plain-text.vue'))

const sourceOf = ({ downloadUrl = '', name, path, projectId }: AgentPaneFile): AgentFileSource => ({
  downloadUrl,
  name,
  path,
  projectId,
})

const playerOf = (kind: 'image' | 'video' | 'audio'): Viewer => ({
  suits: ({ type, address }) => type === kind && (kind === 'image' || address !== ''),
  component: defineAsyncComponent(() => import('./media-view.vue')),
  inputs: ({ address, content, name, file }) => ({
    kind,
    src: address || content,
    name,
    file: sourceOf(file),
  }),
})

const viewerOfDocument = (documentType: 'pdf' | 'docx', component: Component): Viewer => ({
  suits: ({ type, file }) => type === documentType && Boolean(file.downloadUrl),
  component,
  inputs: ({ file }) => sourceOf(file),
})

/** The first one that suits the file shows it. */
const VIEWERS: readonly Viewer[] = [
  {
    suits: ({ file, liveDeck }) => isLiveDeckActiveFor(liveDeck, file._qevDeck),
    component: defineAsyncComponent(() => import('../decks/live-deck-viewer.vue')),
    inputs: ({ liveDeck }) => ({ liveDeck }),
  },
  {
    suits: ({ file }) => file._qevDeck !== undefined,
    component: defineAsyncComponent(() => import('../decks/deck-viewer.vue')),
    inputs: ({ file }) => ({ ...file._qevDeck }),
  },
  {
    suits: ({ file }) => file._emailEnvelope !== undefined,
    component: defineAsyncComponent(() => import('./viewers/email-pane.vue')),
    inputs: ({ file }) => ({ envelope: file._emailEnvelope }),
  },
  {
    // With another text than the file's, the card would forget what only this device has of it.
    suits: ({ type, content }) => type === 'vedovud' && content !== '',
    component: defineAsyncComponent(() => import('../drafts/draft-card.vue')),
    inputs: ({ content, file }) => ({ content, projectId: file.projectId, path: file.path }),
  },
  {
    suits: ({ type, content }) => type === 'qorcal' && content !== '',
    component: QorcalCard,
    inputs: ({ content, file }) => ({ content, projectId: file.projectId, path: file.path }),
  },
  {
    suits: ({ file, name }) => /\.svg$/i.test(name) && Boolean(file.downloadUrl),
    component: defineAsyncComponent(() => import('./viewers/drawing-viewer.vue')),
    inputs: ({ file }) => sourceOf(file),
  },
  playerOf('image'),
  {
    suits: ({ type, showSource }) => type === 'html' && !showSource,
    component: defineAsyncComponent(() => import('./html-preview.vue')),
    inputs: ({ content, name }) => ({ content, title: name }),
  },
  {
    suits: ({ type }) => type === 'markdown',
    component: defineAsyncComponent(() => import('#renderer/components/documents/markdown-view.vue')),
    inputs: ({ content }) => ({
      // Behind a byte order mark the first heading would be none.
      text: content.replace(/^\uFEFF/, ''),
      // As in the answers of the assistant, which has written it.
      blockRemoteImages: !appPreferences.autoLoadRemoteImages,
    }),
  },
  viewerOfDocument(
    'pdf',
    defineAsyncComponent(() => import('./viewers/pdf-viewer.vue')),
  ),
  viewerOfDocument(
    'docx',
    defineAsyncComponent(() => import('./viewers/docx-viewer.vue')),
  ),
  playerOf('video'),
  playerOf('audio'),
  {
    suits: ({ type, content }) => type === 'csv' && content !== '',
    component: defineAsyncComponent(() => import('./viewers/csv-table.vue')),
    inputs: ({ content, name }) => ({ content, filename: name }),
  },
  {
    suits: ({ type, content }) => (type === 'code' || type === 'json') && content !== '',
    component: defineAsyncComponent(() => import('./viewers/code-block.vue')),
    inputs: ({ content, name }) => ({ content, filename: name }),
  },
  {
    // With an ending that is not in the list, a spreadsheet or a picture is opened as text as well.
    suits: ({ content }) => content !== '' && !content.includes('\0'),
    component: PlainText,
    inputs: ({ content }) => ({ text: content, class: 'whole-text' }),
  },
  {
    suits: () => true,
    component: defineAsyncComponent(() => import('./file-placeholder.vue')),
    inputs: ({ file, type }) => ({ file, type }),
  },
]

export const chooseViewer = (
  file: AgentPaneFile,
  { showSource, liveDeck }: Pick<ShownFile, 'showSource' | 'liveDeck'>,
) => {
  const shown: ShownFile = {
    file,
    type: previewType(file.name),
    name: baseName(file),
    content: file.content ?? '',
    address: toAgentFileProxyUrl(file.downloadUrl),
    showSource,
    liveDeck,
  }
  const viewer = VIEWERS.find(({ suits }) => suits(shown))
  return viewer && { component: viewer.component, inputs: viewer.inputs(shown), key: identityOf(file) }
}

/** A viewer begins anew with another file, and with another text of the same one. */
export const identityOf = ({ projectId, path, name, content, _qevDeck: deck }: AgentPaneFile): string =>
  deck
    ? JSON.stringify([deck.mode, deck.projectId, deck.name, deck.rev])
    : // As it is: a text of many megabytes would take long to quote.
      `${JSON.stringify([projectId, path, name])}${content}`

/** Decks and e-mails have a title, in which a slash is no folder. */
export const baseName = ({ name, _qevDeck, _emailEnvelope }: AgentPaneFile): string =>
  (!_qevDeck && !_emailEnvelope && lastPathSegment(name)) || name
