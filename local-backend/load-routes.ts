import { readdir } from 'node:fs/promises'
import { byPrecision, type Route } from './router.ts'

const folder = new URL('./routes/', import.meta.url)

/** The routes of every file in `routes/`. A new subject is a new file there and needs no other line. */
export const loadRoutes = async (): Promise<Route[]> => {
  const files = (await readdir(folder)).filter(name => name.endsWith('.ts') && !name.endsWith('.test.ts'))
  const modules = await Promise.all(
    files.map(file => import(new URL(file, folder).href) as Promise<{ default: readonly Route[] }>),
  )
  const routes = modules.flatMap(module => module.default)
  const endpoints = routes.map(route => route.endpoint)
  const twice = endpoints.find((endpoint, index) => endpoints.indexOf(endpoint) !== index)
  if (twice) throw new Error(`Two files answer ${twice}`)
  return routes.sort(byPrecision)
}
