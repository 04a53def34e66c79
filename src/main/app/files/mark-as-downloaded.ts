import { writeFile } from 'node:fs/promises'
import { programRunner } from '#platform/system/run-program.ts'

/**
 * With the mark that browsers set, Windows and macOS ask before they run a stranger's program, and Office opens a
 * document without its macros.
 */
export const markAsDownloaded = async (path: string, platform: NodeJS.Platform): Promise<void> => {
  // A memory stick may have a file system without such marks.
  await marks[platform]?.(path).catch(() => undefined)
}

const marks: Partial<Record<NodeJS.Platform, (path: string) => Promise<unknown>>> = {
  win32: path => writeFile(`${path}:Zone.Identifier`, '[ZoneTransfer]\r\nZoneId=3\r\n'),
  darwin: path => {
    const seconds = Math.floor(Date.now() / 1000).toString(16)
    return programRunner.run('xattr', ['-w', 'com.apple.quarantine', `0081;${seconds};Vedovud;`, path])
  },
}
