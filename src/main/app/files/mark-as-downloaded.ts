import { writeFile } from 'node:fs/promises'

/**
 * With the mark that browsers set, Windows asks before it runs a stranger's program, and Office opens a document without
 * its macros.
 */
export const markAsDownloaded = async (path: string, platform: NodeJS.Platform): Promise<void> => {
  if (platform !== 'win32') return
  // A memory stick may have a file system without such marks.
  await writeFile(`${path}:Zone.Identifier`, '[ZoneTransfer]\r\nZoneId=3\r\n').catch(() => undefined)
}
