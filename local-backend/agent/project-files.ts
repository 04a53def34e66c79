import { keptRecords } from '../store/kept.ts'
import type { UserStore } from '../store/user-store.ts'
import { type Delivery, toProjectFile } from './delivery.ts'
import type { ProjectFile } from './project-records.ts'
import { sampleFiles } from './sample-conversations.ts'

const fileRecords = keptRecords<readonly ProjectFile[]>('agent-files', sampleFiles)

/** What the agent has delivered, by the id of the conversation. */
export const projectFiles = (store: UserStore) => {
  const records = store.of(fileRecords)
  const all = (projectId: string): readonly ProjectFile[] => records.get(projectId) ?? []
  return {
    all,
    find: (projectId: string, path: string) => all(projectId).find(file => file.path === path),
    delete: records.delete,

    /** A path that is there already gets the new content. */
    put(projectId: string, delivery: Delivery): void {
      const file = toProjectFile(delivery, new Date().toISOString())
      records.set(projectId, [...all(projectId).filter(({ path }) => path !== file.path), file])
    },
  }
}
