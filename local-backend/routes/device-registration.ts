import { json } from '../answers.ts'
import { userRoute } from '../sessions.ts'

/** The devices on which the user runs the application, each as it has described itself last. */
export const registeredDevices = (): Map<string, Readonly<Record<string, string>>> => new Map()

export default [
  userRoute('POST /api/vu-zodar/devices/register', (request, store) => {
    const device = request.json() as Readonly<Record<string, string>>
    if (!device.device_id) return json({ detail: 'device_id is missing' }, 422)
    store.of(registeredDevices).set(device.device_id, device)
    return json({ status: 0 })
  }),
]
