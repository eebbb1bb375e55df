/** The files of the demo checkouts, in the order of the demo account's projects: enough for a scan to have something to show. */
export const DEMO_CODE: Record<string, string>[] = [
  {
    'README.md': '# Harbor Shop\n\nThe online shop of a ship chandler: orders, payments and refunds.\n',
    'docs/refunds.md':
      '# Refunds\n\nA refund never exceeds what was paid, and goes back the way that the money came.\n',
    'docs/releases.md': '# Releases\n\nWe release on weekday mornings, after the migrations have run on staging.\n',
    'apps/web/package.json': '{ "name": "web", "dependencies": { "next": "16", "react": "19" } }\n',
    'apps/web/app/orders/[id]/page.tsx': 'export default function OrderPage() {\n  return <h1>Your order</h1>;\n}\n',
    'apps/web/app/api/refunds/route.ts': `import { refund } from '../../../../../packages/billing/refunds';

export async function POST(request: Request) {
  const { orderId, cents } = await request.json();
  return Response.json(await refund(orderId, cents));
}
`,
    'packages/billing/package.json': '{ "name": "billing", "dependencies": { "@supabase/supabase-js": "2" } }\n',
    'packages/billing/refunds.ts': `import { createClient } from '@supabase/supabase-js';

const db = createClient(process.env.DB_URL!, process.env.DB_KEY!);

export async function paidCents(orderId: string): Promise<number> {
  const { data } = await db.from('orders').select('paid_cents').eq('id', orderId).single();
  return data.paid_cents;
}

export async function refund(orderId: string, cents: number) {
  if (cents > (await paidCents(orderId))) throw new Error('More than was paid.');
  return db.from('refunds').insert({ order_id: orderId, cents });
}
`,
    'supabase/migrations/001_orders.sql': `create table orders (id uuid primary key, paid_cents integer not null);
create table refunds (order_id uuid references orders, cents integer not null);
`,
  },
  {
    'README.md': '# Tide Tables\n\nPredicts high and low water for the harbors of the coast.\n',
    'docs/stations.md': '# Stations\n\nEvery height is in centimetres above chart datum, and every time in UTC.\n',
    'requirements.txt': 'numpy\n',
    'tides/predict.py': `import numpy as np

def height(station, hours):
    return sum(wave.amplitude * np.cos(wave.speed * hours - wave.phase) for wave in station.waves)

def high_water(station, day):
    return max(day.hours, key=lambda hours: height(station, hours))
`,
    'schema.sql': 'create table stations (id integer primary key, name text not null);\n',
  },
];
