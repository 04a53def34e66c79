import { dirname } from 'node:path'
import { getLogger } from '#main/foundation/logger.ts'
import { fileExtension, safeFileName } from '#main/foundation/safe-file-name.ts'
import { t } from '#main/foundation/translations.ts'
import type { DialogParent, FileDialogs } from '#platform/system/file-dialogs.ts'
import { UNNAMED_ATTACHMENT } from '#shared/mail/attachment-url.ts'
import type { AttachmentRequest } from '#shared/types/attachment-requests.ts'
import { type LaunchNeeds, launchFile } from './launch-file.ts'
import { markAsDownloaded } from './mark-as-downloaded.ts'
import { isStartable } from './startable-files.ts'
import { writeWholeFile } from './write-whole-file.ts'

type SaveNeeds = LaunchNeeds & Readonly<{ fileDialogs: FileDialogs }>

const log = getLogger('main')

/** Answers the path that the user has chosen, or null when there is none. */
export const saveAttachment = async (
  needs: SaveNeeds,
  window: DialogParent,
  { filename, messageId }: AttachmentRequest,
  bytes: Uint8Array,
  wantsOpening: boolean,
): Promise<string | null> => {
  const { fileDialogs } = needs
  const fileName = safeFileName(filename) || UNNAMED_ATTACHMENT
  const path = await fileDialogs.chooseSavePath({ title: t('main.dialog.saveAttachment'), fileName }, window)
  if (path === null) return null
  await writeWholeFile(path, bytes)
  await markAsDownloaded(path, needs.platform)

  // Who saves a stranger's program has not asked to run it.
  const opens = wantsOpening && !isStartable(path)
  const isUsualFolder = dirname(path) === fileDialogs.downloadsFolder()
  log.info(
    `[Attachment] attachment downloaded ext:${fileExtension(filename) || 'none'} size_bytes:${bytes.byteLength} default_dir:${Number(isUsualFolder)} open_after:${Number(opens)}`,
  )
  if (opens)
    launchFile(needs, path).catch((error: unknown) =>
      log.warn(`[Attachment] post-download open failed message_id:${messageId}`, error),
    )
  return path
}
