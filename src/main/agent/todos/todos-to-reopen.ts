import { join } from 'node:path'
import { oneAtATime } from '#main/foundation/one-at-a-time.ts'
import { type UserJsonFile, userJsonFile } from '#main/foundation/user-json-file.ts'
import { wireList } from '#shared/read-fields.ts'

/** The time is that of the refused change to the to-do's mail. */
type TodoToReopen = readonly [todoId: string, changedAtMs: number]

/**
 * Stores which to-dos have to be opened again, because their mail could not be moved. The application can end before
 * the server has been told.
 */
export class TodosToReopen {
  readonly #folder: string
  readonly #inTurn = oneAtATime()
  #file: UserJsonFile | undefined

  constructor(userDataPath: string) {
    this.#folder = join(userDataPath, 'agent-todos-to-reopen')
  }

  openForUser(userId: string): void {
    this.#file = userJsonFile({ folder: this.#folder, userId, schema: 1, tag: '[AgentTodosToReopen]' })
  }

  /** A running write is still completed. */
  close(): void {
    this.#file = undefined
  }

  /** This and the next two functions never fail: the file logs its errors. */
  read(): Promise<readonly TodoToReopen[]> {
    return readTodos(this.#file).catch(() => [])
  }
  add(todo: TodoToReopen): Promise<void> {
    return this.#change(todos => [...todos.filter(([id]) => id !== todo[0]), todo])
  }
  remove(todoId: string): Promise<void> {
    return this.#change(todos => todos.filter(([id]) => id !== todoId))
  }

  #change(edit: (todos: readonly TodoToReopen[]) => readonly TodoToReopen[]): Promise<void> {
    const file = this.#file
    return this.#inTurn(async () => file?.write({ todos: edit(await readTodos(file)) })).catch(
      () => undefined,
    )
  }
}

/** Only `#change` creates such a file. */
const readTodos = async (file: UserJsonFile | undefined): Promise<readonly TodoToReopen[]> =>
  wireList((await file?.read())?.todos) as readonly TodoToReopen[]
