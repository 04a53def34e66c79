/*
 * Lists the Spanish people, phrases and messages that sample mail is made from, as one constant of
 * type Language.
 */
import type { Language } from './language.ts'

/**
 * The locale and the wording belong together: "os viene bien" is the usage of Spain, which matches
 * es-ES. The greeting ends with a colon, as Spanish letters do, so the texts after it begin with a
 * capital. Each {month} follows "de", which does not change before a vowel, as in "de abril". A
 * short name cannot be cut from the full name, since Mariajo stands for María José. The mailbox is
 * separate too, and leaves out accents and the tilde of ñ.
 */
export const spanish: Language = {
  locale: 'es-ES',
  people: [
    ['Íñigo Peñalver', 'Íñigo', 'inigo.penalver'],
    ['María José Muñiz', 'Mariajo', 'mj.muniz'],
    ['Lucía Arizmendi', 'Lucía', 'lucia.arizmendi'],
  ],
  greeting: 'Hola, {name}:',
  closing: 'Un saludo,',
  quoteLine: 'El {date}, {name} escribió:',
  replyPrefix: 'RE: ',
  conversations: [
    {
      subject: '¿Cambiamos la fecha de la mudanza?',
      text: 'El camión solo está libre el día 14. Si os viene bien, lo reservo hoy mismo y aviso al portero.',
    },
    {
      subject: 'Presupuesto {number}: baños y cocina',
      text: 'Te adjunto el presupuesto con los azulejos nuevos. He quitado la mampara porque todavía no hemos elegido el modelo.',
    },
    {
      subject: 'Fotos del viaje de {month}',
      text: 'Por fin he subido las fotos. La del faro con niebla quedó preciosa; dime cuáles quieres imprimir.',
    },
  ],
  replies: ['¡Genial, muchas gracias!', 'Me parece bien, adelante.', 'Déjame mirarlo y te digo algo mañana.'],
  newsletters: [
    {
      sender: ['Huerta de la Ribera', 'hola@huertaribera.example'],
      subject: '¡Ya ha llegado la fruta de {month}!',
      text: 'En cajas de cinco y diez kilos, recogida la víspera del envío. Esta semana el transporte es gratuito.',
    },
  ],
  receipts: [
    {
      sender: ['Trenes del Norte', 'billetes@trenesdelnorte.example'],
      subject: 'Sus billetes, localizador {number}',
      text: 'Adjuntamos sus billetes. Recuerde que el acceso al andén se cierra dos minutos antes de la salida.',
    },
  ],
  notices: [
    {
      sender: ['Biblioteca Municipal', 'avisos@biblioteca-ribera.example'],
      subject: 'Su reserva está disponible',
      text: 'Puede recoger el libro en el mostrador durante los próximos siete días.',
    },
  ],
  meetings: [{ subject: 'Invitación: reunión de {project}', text: 'Repasaremos las tareas pendientes.' }],
}
