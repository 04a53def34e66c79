/*
 * Turns plain text into HTML and keeps its lines.
 */
import { escapeHtml } from '#renderer/core/html/escape-html.ts'

/**
 * CRLF becomes one `br`.
 */
export const plainToHtml = (text: string): string => escapeHtml(text).replace(/\r\n?|\n/g, '<br>')
