import { route } from '../router.ts'

/** An application that lost the network asks for this file until somebody answers. */
export default [
  route('GET /robots.txt', () => ({
    status: 200,
    headers: { 'content-type': 'text/plain' },
    body: 'User-agent: *\nDisallow: /\n',
  })),
]
