// Chooses the viewer for a file of the agent.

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
  /** The name without folders. */
  name: string
  /** Empty when the file was opened without its text. */
  content: string
  /** An address that the window can load. Empty when there is none. */
  address: string
  showSource: boolean
  /** The slides that the agent is making in the conversation. */
  liveDeck: LiveDeck | null
}>

type Viewer = Readonly<{
  suits: (shown: ShownFile) => boolean
  component: Component
  /** The properties of the component. */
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

/** The first viewer that suits the file is used. */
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
    // Only for files with their text: with another text, the card would lose changes that only this device has.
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
      // After a byte order mark, the first heading would not be recognised.
      text: content.replace(/^\uFEFF/, ''),
      // The same rule as for the agent's answers, since the agent has written this text too.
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
    // Excludes binary files. With an unknown extension, spreadsheets and pictures are opened as text too.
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

/** Identifies a viewer, which starts again for another file or another text. */
export const identityOf = ({ projectId, path, name, content, _qevDeck: deck }: AgentPaneFile): string =>
  deck
    ? JSON.stringify([deck.mode, deck.projectId, deck.name, deck.rev])
    : // Not converted to JSON, which takes long for a text of many megabytes.
      `${JSON.stringify([projectId, path, name])}${content}`

/** Decks and e-mails have a title instead of a file name, so a slash in it separates no folders. */
export const baseName = ({ name, _qevDeck, _emailEnvelope }: AgentPaneFile): string =>
  (!_qevDeck && !_emailEnvelope && lastPathSegment(name)) || name
