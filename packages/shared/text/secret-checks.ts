// Checksums that tell a real card or account number from any other run of digits.

function passesLuhn(digits: string): boolean {
  if (!/^\d+$/.test(digits)) return false;
  let sum = 0;
  for (const [position, digit] of [...digits].reverse().entries()) {
    const value = Number(digit) * (position % 2 === 1 ? 2 : 1);
    sum += value > 9 ? value - 9 : value;
  }
  return sum % 10 === 0;
}

export function isPaymentCardNumber(text: string): boolean {
  const digits = text.replace(/\D/g, '');
  if (!/^[2-6]\d{12,18}$/.test(digits)) return false;
  if (digits.startsWith('2') && !isBetween(Number(digits.slice(0, 4)), 2221, 2720)) return false;
  return passesLuhn(digits);
}

export function isSocialSecurityNumber(text: string): boolean {
  return /^(?!000|666|9)\d{3}-(?!00)\d{2}-(?!0000)\d{4}$/.test(text);
}

/** The ISO 13616 check. */
export function isIban(text: string): boolean {
  const iban = text.replace(/[\s-]/g, '').toUpperCase();
  if (!/^[A-Z]{2}\d{2}[A-Z\d]{11,30}$/.test(iban)) return false;
  const digits = (iban.slice(4) + iban.slice(0, 4)).replace(/[A-Z]/g, (letter) => String(Number.parseInt(letter, 36)));
  return BigInt(digits) % 97n === 1n;
}

const routingWeights = [3, 7, 1, 3, 7, 1, 3, 7, 1];

export function isBankRoutingNumber(text: string): boolean {
  if (!/^\d{9}$/.test(text)) return false;
  const prefix = Number(text.slice(0, 2));
  if (!(prefix <= 12 || isBetween(prefix, 21, 32) || isBetween(prefix, 61, 72) || prefix === 80)) return false;
  return routingWeights.reduce((sum, weight, index) => sum + weight * Number(text[index]), 0) % 10 === 0;
}

function isBetween(value: number, least: number, most: number): boolean {
  return value >= least && value <= most;
}
