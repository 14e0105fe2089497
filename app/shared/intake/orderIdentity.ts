/*
 * Turns the contact details of an order into the strings that name its files and folder. One
 * person and one phone number are picked by the chosen basis, then file tag, folder and title are
 * all built from these, so that they agree. Phone numbers are reduced to digits before anything
 * else, which makes dashes and spaces in them irrelevant.
 */
import { cutText, HALF_NAME, sanitizeFolderName } from './cleanNames.ts';
import type { IntakeOrderInfo, OrderIdentity } from './receivedFile.ts';

const MOST_CHARACTERS = 60;

/** Null when the order names nobody: then a client has submitted with a PIN. */
export function orderIdentity(order: Partial<IntakeOrderInfo> | null | undefined): OrderIdentity | null {
  if (!order) return null;
  const basis = order.basis === 'recipient' ? 'recipient' : 'buyer';
  const nameOrder = order.nameOrder === 'suffix' ? 'suffix' : 'prefix';
  const [name, buyer, recipient] = [order.name, order.buyerName, order.recvName].map((given) => (given ?? '').trim());
  const [buyerTel, recvTel] = [digitsOf(order.buyerTel), digitsOf(order.recvTel)];

  const person = basis === 'recipient' ? recipient || name || buyer : name || buyer || recipient;
  // On the buyer basis the recipient's number is not used even when the buyer gave none; the four
  // digits then come from `tel4`.
  const number = basis === 'recipient' ? recvTel || buyerTel : buyerTel;
  const tel4 = (number || digitsOf(order.tel4)).slice(-4);
  if (!person && !tel4) return null;

  const tel = formatPhone(number);
  const tail = tel ? ` (${tel})` : tel4 && `-${tel4}`;
  // Leaves room for the dash and the digits: with four of them the name gets 60 - 4 - 1 = 55
  // characters.
  const tagName = sanitizeFolderName(person, tel4 ? MOST_CHARACTERS - tel4.length - 1 : MOST_CHARACTERS);
  const parts = [cutText(tagName, { length: HALF_NAME }) || 'unknown', ...(tel4 ? [tel4] : [])];
  return {
    basis,
    nameOrder,
    name: parts[0]!,
    tel,
    tel4,
    who: parts.join('-'),
    fileTag: parts.join(nameOrder === 'prefix' ? '_' : '-'),
    folder: (sanitizeFolderName(person, Math.max(1, MOST_CHARACTERS - tail.length)) || 'unknown') + tail,
    doubiraTitle: parts.join('_'),
  };
}

/**
 * The first match wins, so 02 has to stand before the general form: 0212345678 gives 02-1234-5678
 * and not 021-234-5678.
 */
const PHONE_FORMS = [
  /^(050\d)(\d{4})(\d{4})$/,
  /^(02)(\d{3,4})(\d{4})$/,
  /^(0\d\d)(\d{3,4})(\d{4})$/,
  /^(1[5-9]\d\d)(\d{4})$/,
];

/** A number as it is read aloud; one of no known form stays as it is. */
export function formatPhone(value: unknown): string {
  const digits = digitsOf(value);
  for (const form of PHONE_FORMS) {
    const groups = form.exec(digits);
    if (groups) return groups.slice(1).join('-');
  }
  return digits;
}

function digitsOf(value: unknown): string {
  return String(value ?? '').replace(/\D/g, '');
}
