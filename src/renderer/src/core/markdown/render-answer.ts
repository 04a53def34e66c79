import { appPreferences } from '../preferences/preferences.ts'
import { renderMarkdown } from './render-markdown.ts'

/**
 * Renders what the assistant has written. A received mail can make it add a picture whose address tells a stranger what
 * it knows, so its pictures load only where those of mail do.
 */
export const renderAnswer = (source: string): string =>
  renderMarkdown(source, { blockRemoteImages: !appPreferences.autoLoadRemoteImages })
