import { createPinia, disposePinia, getActivePinia, setActivePinia } from 'pinia'

/**
 * Creates new stores, for tests that use stores without a component. The old ones end, because they would still get
 * events.
 */
export const restartStores = (): void => {
  const former = getActivePinia()
  if (former) disposePinia(former)
  setActivePinia(createPinia())
}
