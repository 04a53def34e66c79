import { dirname } from 'node:path'
import { getLogger } from '#main/foundation/logger.ts'
import { fileExtension, safeFileName } from '#main/foundation/safe-file-name.ts'
import { t } from '#main/foundation/translations.ts'
import type { DialogParent, FileDialogs } from '#platform/system/file-dialogs.ts'
import { UNNAMED_ATTACHMENT } from '#shared/mail/attachment-url.ts'
import type { AttachmentRequest } from '#shared/types/attachment-requests.ts'
import { type LaunchNeeds, launchFile } from './launch-file.ts'
import { markAsDownloaded } from './mark-as-downloaded.ts'
import { writeWholeFile } from './write-whole-file.ts'

type SaveNeeds = LaunchNeeds & Readonly<{ fileDialogs: FileDialogs }>

/** The extensions of programs, installers, scripts and shortcuts: of Windows, macOS, Linux, and of any system. */
const STARTABLE: ReadonlySet<string> = new Set(
  [
    'appinstaller application appref-ms appx appxbundle bat chm cmd com cpl diagcab exe gadget hta inf jse',
    'library-ms lnk mht msc msh msi msix msixbundle msp mst pif ps1 ps2 psc1 psm1 reg scf scr sct search-ms',
    'settingcontent-ms url vb vbe vbs vbscript website ws wsc wsf wsh xbap xll',
    'action app applescript command dmg fileloc inetloc mpkg pkg scpt scptd terminal tool webloc workflow',
    'appimage bash bin csh deb desktop fish flatpak flatpakref ksh out rpm run sh snap zsh',
    'air jar jnlp js lua mjs php pl py pyc pyw pyz rb',
  ].flatMap(list => list.split(' ')),
)

const log = getLogger('main')

/** Returns the path that the user has chosen, or null if they have cancelled. */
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

  // Saving a program from a mail must not run it.
  const opens = wantsOpening && !isStartable(path)
  const isUsualFolder = dirname(path) === fileDialogs.downloadsFolder()
  log.info('[Attachment] attachment downloaded', {
    ext: fileExtension(filename) || 'none',
    sizeBytes: bytes.byteLength,
    defaultDir: Number(isUsualFolder),
    openAfter: Number(opens),
  })
  if (opens)
    launchFile(needs, path).catch((error: unknown) =>
      log.warn('[Attachment] post-download open failed', { messageId }, error),
    )
  return path
}

/**
 * Whether opening the file would run it. Uses only the extension, as the system does, even for a file named just
 * ".bat".
 */
const isStartable = (fileName: string): boolean => {
  const [, ending = ''] = /\.([^.]+)$/.exec(fileName.replace(/[.\s]+$/, '')) ?? []
  return STARTABLE.has(ending.toLowerCase())
}
