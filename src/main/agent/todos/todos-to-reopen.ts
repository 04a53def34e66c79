import { join } from 'node:path'
import { oneAtATime } from '#main/foundation/one-at-a-time.ts'
import { type UserJsonFile, userJsonFile } from '#main/foundation/user-json-file.ts'
import { wireList } from '#shared/read-fields.ts'

/** With the time of the change of its mail that was refused. */
type TodoToReopen = readonly [todoId: string, changedAtMs: number]

/** They have ended although their mail stayed. The application can end before the server has heard of it. */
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

  /** What is being written still arrives. */
  close(): void {
    this.#file = undefined
  }

  /** None of these fails: the file logs it. */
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

/** Only `#change` makes such a file. */
const readTodos = async (file: UserJsonFile | undefined): Promise<readonly TodoToReopen[]> =>
  wireList((await file?.read())?.todos) as readonly TodoToReopen[]
