/**
 * Describes the notes of one meeting, with the tasks that follow from it.
 */
export type MeetingNote = Readonly<{
  taskId: string
  title: string
  markdown: string
  seconds: number
  createdAt: string
  actionItems: readonly Readonly<{
    task: string
    assignee?: string
    deadline?: string
    priority?: string
  }>[]
}>
