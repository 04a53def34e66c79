// Which viewer shows a file of the agent.

import { type Component, defineAsyncComponent } from 'vue'
import { QorcalCard } from '#renderer/calendar/action-card.ts'
import { toAgentFileProxyUrl } from '#shared/agent/file-url.ts'
import type { AgentPaneFile } from '../session/types.ts'
import { lastPathSegment } from '../steps/tool-call.ts'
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
}>

type Viewer = Readonly<{
  suits: (shown: ShownFile) => boolean
  component: Component
  /** What the viewer gets as its properties. */
  inputs: (shown: ShownFile) => Readonly<Record<string, unknown>>
}>

const PlainText = defineAsyncComponent(() => import('#renderer/components/documents/plain-text.vue'))

const playerOf = (kind: 'image' | 'video' | 'audio'): Viewer => ({
  suits: ({ type, address }) => type === kind && (kind === 'image' || address !== ''),
  component: defineAsyncComponent(() => import('./media-view.vue')),
  inputs: ({ address, content, name }) => ({ kind, src: address || content, name }),
})

/** The first one that suits the file shows it. */
const VIEWERS: readonly Viewer[] = [
  {
    suits: ({ type }) => type === 'vedovud',
    component: defineAsyncComponent(() => import('../drafts/draft-card.vue')),
    inputs: ({ content, file }) => ({ content, projectId: file.projectId, path: file.path }),
  },
  {
    suits: ({ type }) => type === 'qorcal',
    component: QorcalCard,
    inputs: ({ content, file }) => ({ content, projectId: file.projectId, path: file.path }),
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
    inputs: ({ content }) => ({ text: content }),
  },
  playerOf('video'),
  playerOf('audio'),
  {
    suits: ({ content }) => content !== '',
    component: PlainText,
    inputs: ({ content }) => ({ text: content, class: 'whole-text' }),
  },
  {
    suits: () => true,
    component: defineAsyncComponent(() => import('./file-placeholder.vue')),
    inputs: ({ file, type }) => ({ file, type }),
  },
]

export const chooseViewer = (file: AgentPaneFile, showSource: boolean) => {
  const shown: ShownFile = {
    file,
    type: previewType(file.name),
    name: baseName(file),
    content: file.content ?? '',
    address: toAgentFileProxyUrl(file.downloadUrl),
    showSource,
  }
  const viewer = VIEWERS.find(({ suits }) => suits(shown))
  return viewer && { component: viewer.component, inputs: viewer.inputs(shown), key: identityOf(file) }
}

/** A viewer begins anew with another file, and with another text of the same one. */
export const identityOf = ({ projectId, path, name, content }: AgentPaneFile): string =>
  JSON.stringify([projectId, path, name, content])

export const baseName = ({ name }: AgentPaneFile): string => lastPathSegment(name) || name
