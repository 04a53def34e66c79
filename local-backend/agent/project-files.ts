import { keptRecords } from '../store/kept.ts'
import type { UserStore } from '../store/user-store.ts'
import { type Delivery, toProjectFile } from './delivery.ts'
import type { ProjectFile } from './project-records.ts'
import { sampleFiles } from './sample-conversations.ts'

const fileRecords = keptRecords<readonly ProjectFile[]>('agent-files', sampleFiles)

/** The files that the agent has delivered in each conversation. */
export const projectFiles = (store: UserStore) => {
  const records = store.of(fileRecords)
  const all = (projectId: string): readonly ProjectFile[] => records.get(projectId) ?? []
  return {
    all,
    find: (projectId: string, path: string) => all(projectId).find(file => file.path === path),
    delete: records.delete,

    /** Adds a file, or replaces the one with the same path. */
    put(projectId: string, delivery: Delivery): void {
      const file = toProjectFile(delivery, new Date().toISOString())
      records.set(projectId, [...all(projectId).filter(({ path }) => path !== file.path), file])
    },
  }
}
