import { z } from 'zod'
import { ok } from '../answers.ts'
import { userRoute } from '../router.ts'

const Device = z.looseObject({ device_id: z.string().min(1) })

/** The devices on which the user runs the application, each with its latest description of itself. */
export const registeredDevices = (): Map<string, z.infer<typeof Device>> => new Map()

export default [
  userRoute('POST /api/vu-zodar/devices/register', (request, store) => {
    const device = request.readBody(Device)
    store.of(registeredDevices).set(device.device_id, device)
    return ok()
  }),
]
