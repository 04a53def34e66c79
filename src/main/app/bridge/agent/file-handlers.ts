// Saves and opens the files that the agent has created.

import { access } from 'node:fs/promises'
import { saveAgentFileToDir } from '#main/agent/files/save-agent-file.ts'
import type { EnvProvider } from '#main/foundation/env-provider.ts'
import type { FileDialogs } from '#platform/system/file-dialogs.ts'
import type { Shell } from '#platform/system/shell.ts'
import { textOf } from '#shared/outside-values.ts'
import { answer } from '../envelope.ts'
import type { HandlersOf } from '../registrar.ts'

export type AgentFileServices = Readonly<{
  environment: Pick<EnvProvider, 'httpDomain'>
  fileDialogs: Pick<FileDialogs, 'downloadsFolder'>
  shell: Pick<Shell, 'openAddress' | 'showInFolder'>
}>

export const agentFileHandlers = ({ environment, fileDialogs, shell }: AgentFileServices) => {
  /** The files that were saved here. A window may show no others in their folder. */
  const savedPaths = new Set<string>()
  return {
    saveFile: (_window, file) =>
      answer(async () => {
        const { filename, bytes } = file
        if (!(bytes instanceof Uint8Array)) throw new Error('invalid_args')
        const saved = await saveAgentFileToDir(fileDialogs.downloadsFolder(), textOf(filename), bytes)
        savedPaths.add(saved.path)
        return saved
      }),
    revealSavedFile: (_window, file) =>
      answer(async () => {
        const path = textOf(file?.path)
        const isThere = savedPaths.has(path) && (await exists(path))
        if (isThere) await shell.showInFolder(path)
        return { revealed: isThere }
      }),
    openFile: (_window, file) =>
      answer(async () => {
        const url = textOf(file?.url)
        // Pages about a file are given by their path alone.
        const address = url.startsWith('/agents?') ? environment.httpDomain + url : url
        // The agent has written the address, and may have read it in somebody's mail.
        if (!/^https?:/i.test(address)) throw new Error('invalid_args')
        await shell.openAddress(address)
      }),
  } satisfies Partial<HandlersOf<'nativeAgent'>>
}

const exists = (path: string): Promise<boolean> =>
  access(path).then(
    () => true,
    () => false,
  )
