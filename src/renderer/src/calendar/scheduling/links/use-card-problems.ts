// Finds the current problems of each booking link. The list contains the problems from the server's last check, so
// each link is read once more in the background.

import { shallowReactive } from 'vue'
import type { SchedulingEventType, SchedulingHost, SchedulingProblem } from '#shared/types/scheduling.ts'

type Answer = Pick<SchedulingEventType, 'problems' | 'hosts'>

const MAX_IN_FLIGHT = 3

export const useCardProblems = ({
  fetch,
}: Readonly<{ fetch: (id: string) => Promise<SchedulingEventType | null> }>) => {
  const answers = shallowReactive(new Map<string, Answer>())
  /** Counts the newer versions of each link, so that the answer to an earlier read is ignored. */
  const stamps = new Map<string, number>()
  let generation = 0
  let waitingIds: string[] = []
  let workers = 0

  const store = ({ id, problems, hosts }: SchedulingEventType): void => {
    if (problems) answers.set(id, { problems, hosts })
  }

  const reread = async (id: string): Promise<void> => {
    const [started, stamp] = [generation, stamps.get(id)]
    // A link that cannot be read keeps the problems from the list.
    const fresh = await fetch(id).catch(() => null)
    if (fresh?.id === id && generation === started && stamps.get(id) === stamp) store(fresh)
  }

  /**
   * Reads the waiting links one after the other. When a new list arrives, running workers continue with it, since more
   * workers would ask too much of the server.
   */
  const work = async (): Promise<void> => {
    workers++
    for (let id = waitingIds.shift(); id !== undefined; id = waitingIds.shift()) await reread(id)
    workers--
  }

  const reset = (): void => {
    generation++
    waitingIds = []
    stamps.clear()
    answers.clear()
  }

  return {
    /** Called whenever a new list of links is shown. */
    probe(items: readonly SchedulingEventType[]): void {
      generation++
      answers.clear()
      waitingIds = items.filter(isProbedCard).map(({ id }) => id)
      while (workers < MAX_IN_FLIGHT && waitingIds.length > 0) void work()
    },

    /** Applies a link that the server has just returned. */
    record(item: SchedulingEventType): void {
      stamps.set(item.id, (stamps.get(item.id) ?? 0) + 1)
      store(item)
    },

    reasonsFor: ({ id, problems }: SchedulingEventType): readonly SchedulingProblem[] | undefined =>
      answers.get(id)?.problems ?? problems,
    hostsFor: ({ id, hosts }: SchedulingEventType): readonly SchedulingHost[] =>
      answers.get(id)?.hosts ?? hosts ?? [],
    reset,
  }
}

/** Only published links are checked, since nobody can book the others. */
const isProbedCard = ({ status }: SchedulingEventType): boolean => status === 'active'
