// Loads the files of a preview one at a time, and keeps them until it closes.

import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { whenServersAnswerAgain } from '#renderer/composables/network-status.ts'
import { callMain } from '#renderer/core/bridge.ts'
import { getPreviewFileType, type PreviewKind } from '#renderer/core/formats/preview-kind.ts'
import { decodeTextFile } from '#renderer/core/formats/text-file.ts'
import { uiLocale } from '#renderer/core/i18n/i18n.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import { buildPreviewAttachmentUrl, UNNAMED_ATTACHMENT } from '#shared/mail/attachment-url.ts'
import { dropTooDeepStyles } from '#shared/mail/deep-styles.ts'
import type { AttachmentRequest } from '#shared/types/attachment-requests.ts'
import type { PreviewedAttachment } from '#shared/types/window-start.ts'

export type PreviewedFiles = Readonly<{
  attachments: readonly PreviewedAttachment[]
  /** The index of the file that is shown first. */
  initialIndex: number
  accountId: string
  /** The message of all files that do not name their own. */
  messageId: string
  /** The calendar event, if the files belong to one. */
  calendarEvent?: AttachmentRequest['calendarEvent']
}>

export type PreviewCacheEntry = Readonly<{ content: string }> | Readonly<{ blobUrl: string; blob: Blob }>

const MAX_PREVIEW_BYTES = 25 * 1024 * 1024

/** The kinds that are shown as text. HTML is among them and shown as its source. */
const TEXT_PREVIEW_TYPES: ReadonlySet<PreviewKind> = new Set<PreviewKind>([
  'text',
  'markdown',
  'code',
  'json',
  'csv',
  'xml',
  'html',
])

const log = getLogger('AttachmentPreview')

/** The type of a file. Empty when the declared one is too general, so that the name decides. */
export const resolveEffectiveMimeType = (declared: string, fileName: string): string => {
  const type = declared.split(';')[0]?.trim().toLowerCase() ?? ''
  // Browsers recognise all other pictures by their bytes, but SVG is also XML and text, and is often declared so.
  if (/\.svg$/i.test(fileName) && !/^image\/(?!svg)/.test(type)) return 'image/svg+xml'
  return /^(?:application|binary)\/(?:octet-stream|x-download|force-download)$/.test(type) ? '' : type
}

export const usePreviewLoader = (files: PreviewedFiles) => {
  const { t } = useI18n()
  const { track } = useTracking()

  const lastIndex = computed(() => Math.max(0, files.attachments.length - 1))
  const currentIndex = ref(Math.min(Math.max(files.initialIndex, 0), lastIndex.value))
  const current = computed(() => files.attachments[currentIndex.value])
  const fileName = computed(() => nameOf(current.value))
  const fileType = computed(() => (current.value ? kindOf(current.value) : 'unknown'))

  const isLoading = ref(true)
  const errorMessage = ref('')
  const shown = shallowRef<PreviewCacheEntry>()

  const cache = new Map<string, PreviewCacheEntry>()
  const inFlight = new Map<string, Promise<PreviewCacheEntry | null>>()
  let isGone = false

  const requestFor = (entry: PreviewedAttachment): AttachmentRequest => ({
    accountId: files.accountId,
    messageId: entry.messageId || files.messageId,
    attachmentId: entry.id,
    filename: nameOf(entry),
    storageUrl: entry.storageUrl || null,
    calendarEvent: files.calendarEvent ?? null,
  })

  const keyOf = ({ id, storageUrl, messageId }: PreviewedAttachment): string =>
    storageUrl ? `storage:${storageUrl}` : `${messageId || files.messageId}_${id}`

  /** The address of a PDF that the main process streams to its frame, whatever its size. Empty for any other file. */
  const previewUrl = computed(() => {
    if (!current.value || fileType.value !== 'pdf' || files.calendarEvent) return ''
    const { accountId, messageId, attachmentId, filename, storageUrl } = requestFor(current.value)
    if (storageUrl || !accountId || !messageId || !attachmentId) return ''
    return buildPreviewAttachmentUrl(accountId, messageId, attachmentId, filename)
  })
  const isTooLarge = computed(() => (current.value?.size ?? 0) > MAX_PREVIEW_BYTES && !previewUrl.value)

  const read = async (entry: PreviewedAttachment): Promise<PreviewCacheEntry | null> => {
    const request = requestFor(entry)
    const { storageUrl, filename } = request
    const answer = await callMain(main =>
      storageUrl
        ? main.mail?.fetchAttachmentBytesFromStorageUrl({ storageUrl, filename })
        : main.mail?.fetchAttachmentBytes(request),
    )
    if (!answer.success) {
      log.error('[AttachmentPreview] preview load failed', answer.error)
      return null
    }
    // The preview is closed, and could not release the file's address any more.
    if (isGone) return null
    const result = toCacheEntry(entry, answer.data.bytes)
    cache.set(keyOf(entry), result)
    return result
  }

  const readOnce = (entry: PreviewedAttachment): Promise<PreviewCacheEntry | null> => {
    const key = keyOf(entry)
    const running = inFlight.get(key) ?? read(entry).finally(() => inFlight.delete(key))
    inFlight.set(key, running)
    return running
  }

  const fail = (message: string): void => {
    isLoading.value = false
    errorMessage.value = message
  }

  const loadCurrent = async (): Promise<void> => {
    const entry = current.value
    shown.value = undefined
    errorMessage.value = ''
    isLoading.value = false
    if (!entry) return
    track('attachment_preview_shown', { file_type: fileType.value })
    if (!isReady(entry)) return fail(t('mail.detail.attachmentNotReady'))
    if (previewUrl.value) return
    const key = keyOf(entry)
    shown.value = cache.get(key)
    if (shown.value || fileType.value === 'unknown' || isTooLarge.value) return

    isLoading.value = true
    const result = await readOnce(entry)
    // The user has gone on to another file meanwhile.
    if (!current.value || keyOf(current.value) !== key) return
    if (!result) return fail(t('mail.preview.loadFailed'))
    shown.value = result
    isLoading.value = false
  }

  watch(currentIndex, loadCurrent, { immediate: true })
  whenServersAnswerAgain(() => {
    // Only what could not be read: a file that cannot be drawn would fail again.
    if (errorMessage.value && !shown.value) void loadCurrent()
  })

  onScopeDispose(() => {
    isGone = true
    for (const entry of cache.values()) if ('blobUrl' in entry) URL.revokeObjectURL(entry.blobUrl)
    cache.clear()
    inFlight.clear()
  })

  return {
    currentIndex,
    current,
    fileName,
    fileType,
    isLoading,
    errorMessage,
    shown,
    previewUrl,
    isTooLarge,
    requestFor,
    fail,
    navigatePrev(): void {
      currentIndex.value = Math.max(currentIndex.value - 1, 0)
    },
    navigateNext(): void {
      currentIndex.value = Math.min(currentIndex.value + 1, lastIndex.value)
    },
  }
}

/** Whether the file can be read. One without an id or address is still being prepared by its provider. */
export const isReady = ({ id, storageUrl }: PreviewedAttachment): boolean => Boolean(id || storageUrl)

const nameOf = (entry: PreviewedAttachment | undefined): string => entry?.filename || UNNAMED_ATTACHMENT

const kindOf = (entry: PreviewedAttachment): PreviewKind => {
  const name = nameOf(entry)
  return getPreviewFileType({ name, mimeType: resolveEffectiveMimeType(entry.mimeType, name) })
}

const toCacheEntry = (entry: PreviewedAttachment, bytes: Uint8Array): PreviewCacheEntry => {
  const kind = kindOf(entry)
  if (TEXT_PREVIEW_TYPES.has(kind) || isPlaylist(bytes))
    return { content: decodeTextFile(bytes, [uiLocale(), ...navigator.languages]) }
  // The blob has the application's own origin: as HTML in a frame it would have access to everything.
  const type = kind === 'pdf' ? 'application/pdf' : resolveEffectiveMimeType(entry.mimeType, nameOf(entry))
  const shown = type === 'image/svg+xml' ? removeTooDeepStyles(bytes) : bytes
  const blob = new Blob([shown as Uint8Array<ArrayBuffer>], { type })
  return { blobUrl: URL.createObjectURL(blob), blob }
}

/** Whether the file is a playlist, whatever its name. A player would request the listed files from their servers. */
const isPlaylist = (bytes: Uint8Array): boolean =>
  new TextDecoder().decode(bytes.subarray(0, 7)) === '#EXTM3U'

const removeTooDeepStyles = (drawing: Uint8Array): Uint8Array => {
  const text = new TextDecoder().decode(drawing)
  const shown = dropTooDeepStyles(text)
  return shown === text ? drawing : new TextEncoder().encode(shown)
}
