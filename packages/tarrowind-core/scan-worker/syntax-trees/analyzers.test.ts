/*
 * Scans small made-up repositories and compares the routes, calls, imports, tables and bus topics
 * found in C# and Python. Most tests pass through the whole scan, so they cover parsing, the
 * matching of names across files and the choice of analyser together; only the table of templates
 * calls buildRoutePath directly. Routes are read from the manifest, the other facts from the
 * component facts.
 */
import { expect, test } from 'vitest';
import { factLines, manyFiles, scanFiles } from '../testing/scan-files.ts';
import { buildRoutePath } from './controller-routes.ts';

const polyglot = { polyglot: true };

/**
 * "Twice" is declared in two files that count, and "Place" in a second one only below obj, which
 * is skipped.
 */
const SHOP = {
  'Orders.cs': `using Shop.Data;
    [ApiController, Route("api/[controller]")]
    public class OrdersController {
      [HttpGet("{id}")] public Order Get(int id) { return store.Load<Order>(db.Orders.Where(Fits)); }
      [HttpPost] public void Place() {
        void Check() { Twice(); Check(); }
        db.Orders.Add(order);
        bus.CreateSender(queue: @"orders"); bus.CreateReceiver("""refunds"""); bus.CreateProcessor(name);
        Run($"SELECT * FROM Lines JOIN Prices WHERE id = {id}");
      }
      void Ship([ServiceBusTrigger("shipments")] string message) { Place(); }
      void Twice() {}
    }`,
  'Store.cs': 'class Store { DbSet<Order> Orders { get; set; } T Load<T>(object query) {} void Twice() {} }',
  'obj/Generated.cs': 'class Generated { void Place() {} }',
};

test('a controller has its routes with and without the switch; calls, tables and topics come only with it', async () => {
  const [off, on] = [await scanFiles(SHOP), await scanFiles(SHOP, polyglot)];
  for (const { manifest } of [off, on]) {
    expect(manifest.functions.filter(({ kind }) => kind === 'api_route')).toMatchObject([
      { name: 'GET /Orders/Get', route_path: '/api/orders/:param' },
      { name: 'POST /Orders/Place', route_path: '/api/orders' },
    ]);
    // These are the names the whole file declares, each once and in the order of the text, with
    // the local function Check among them.
    expect(manifest.functions.find(({ name }) => name === 'Get')?.exports).toEqual([
      'Get',
      'Place',
      'Check',
      'Ship',
      'Twice',
    ]);
  }
  // Without the switch the C# files reach no analyser of their own.
  expect(off.componentFacts).toEqual([{ slug: 'root', status: 'empty', facts: null, analyzerName: 'typescript' }]);
  // The calls of Twice are dropped because two files declare it, and that of Check because it
  // calls itself. Were obj not skipped, Place would be ambiguous too and Ship's call would be
  // lost. CreateProcessor gets a variable, so it yields no topic. Orders is known as a table only
  // through the DbSet in Store.cs.
  expect(factLines(on)).toEqual({
    calls: ['Orders.cs:4 Get → Store.cs Load', 'Orders.cs:11 Ship → Orders.cs Place'],
    imports: ['Orders.cs Shop.Data → external'],
    tableRefs: ['Get read? from Orders', 'Place write from Orders', 'Place read from Lines', 'Place read from Prices'],
    busRefs: ['Place publish orders', 'Place consume refunds', 'Ship consume shipments'],
  });
});

test('a controller has the address that its bases give it, and none where one of them is unknown', async () => {
  // Version is declared in an abstract class with two concrete heirs, Orders by way of the generic
  // class and Prices directly. Their addresses would be /api/orders/version and /prices/version,
  // so it gets null. Load has only Orders as its heir and keeps one address. LoopController names
  // itself as its base, which must end in null and not in endless recursion.
  const { manifest } = await scanFiles({
    'Bases.cs': `[ApiController, Route("api/[controller]")]
      abstract class ShopController : ControllerBase { [HttpGet("version")] string Version() {} }
      abstract class ShopController<T>(Db db) : Shop.Web.ShopController { [HttpGet("{id}")] T Load(int id) {} }
      class LoopController : LoopController { [HttpGet("a")] void Loop() {} }`,
    'Orders.cs':
      'class OrdersController(Db db) : ShopController<Order>(db), IOrders { [HttpPost("pay")] void Pay() {} }',
    'Prices.cs': '[Route("prices")] partial class PricesController : ShopController { [HttpGet] void List() {} }',
    'Prices.More.cs': 'partial class PricesController { [HttpGet("{id}")] void Price(int id) {} }',
    'Plain.cs': 'class PlainController : ShopApi { [HttpGet("plain")] void Plain() {} }',
    'ShopApi.cs': 'abstract class ShopApi(Db db) : ControllerBase {}',
    'Library.cs': `class TillController : LibraryController { [HttpGet("{id}")] void Till() {} [HttpGet("~/health")] void Health() {} }
      [RoutePrefix("taxes")] class TaxesController : Controller { [HttpGet, Route("all")] void Taxes() {} }
      class RatesController : ApiController { [HttpGet, Route("rates")] void Rates() {} }
      [Route(Paths.Carts)] class CartsController : Controller { [HttpGet("{id}")] void Cart() {} }
      [Route("carts")] class LinesController : Controller { [HttpGet(Paths.Line)] void Line() {} [HttpGet(Name = "all")] void All() {} }`,
  });
  const routes = manifest.functions.filter(({ kind }) => kind === 'api_route');
  // Only the action's name is kept as the key, so each action above needs a name of its own.
  expect(Object.fromEntries(routes.map(({ name, route_path }) => [name.replace(/.*\//, ''), route_path]))).toEqual({
    Version: null,
    Load: '/api/orders/:param',
    Loop: null,
    Pay: '/api/orders/pay',
    List: '/prices',
    Price: '/prices/:param',
    Plain: '/plain',
    Till: null,
    Health: '/health',
    Taxes: '/taxes/all',
    Rates: '/rates',
    Cart: null,
    Line: null,
    All: '/carts',
  });
});

// No template at all gives null, but an empty one is a template and gives "/". A method's template
// that begins with "/" or "~/" replaces that of the class, and empty segments between slashes
// vanish.
test.each([
  [undefined, undefined, null],
  ['', undefined, '/'],
  ['api/[controller]', '~/health', '/health'],
  ['api/[controller]', '/health/', '/health'],
  ['/[Controller]//[action]', '{id:int}', '/users/get/:param'],
])('the templates %s and %s give %s', (classTemplate, methodTemplate, path) => {
  expect(buildRoutePath(classTemplate, methodTemplate, 'Users', 'Get')).toBe(path);
});

test('Python: imports, calls by name and SQL, but nothing outside a function', async () => {
  // The calls save() and pay() stand outside a function and have no caller. The long chain of
  // additions nests deep enough to break a walk by recursion, and the self.save behind it is
  // dropped as a call of itself.
  const files = {
    'app.py':
      'import os.path, numpy as np\nfrom .models import Till\nsave()\ndef pay():\n  Till().save("UPDATE tills SET open = 1")',
    'models.py': `class Till:\n  x = pay()\n  def save(self, sql):\n    return ${'"a" + '.repeat(20_000)}self.save(sql)`,
  };
  expect(factLines(await scanFiles(files, polyglot))).toEqual({
    calls: ['app.py:5 pay → models.py save', 'app.py:5 pay → models.py Till'],
    imports: ['app.py os.path → external', 'app.py numpy → external', 'app.py .models → external'],
    tableRefs: ['pay write from tills'],
    busRefs: [],
  });
});

// In the first two rows the languages tie: C# goes before Python, and TypeScript before Python.
// The third has one file more than the 1500 that are analysed.
test.each([
  [{ 'a.cs': '', 'a.py': '' }, 'tree-sitter-csharp', 'analyzed'],
  [{ 'a.py': '', 'a.js': '' }, 'typescript', 'analyzed'],
  [manyFiles(1501, (number) => `${number}.py`), 'tree-sitter-python', 'partial'],
])('the most common language chooses the analyser (%#)', async (files, analyzerName, status) => {
  expect((await scanFiles(files, polyglot)).componentFacts).toMatchObject([{ analyzerName, status }]);
});

test('a broken file that uses up the parser costs only itself', async () => {
  const files = {
    'A.cs': `class A { void Lost() { x = ${'a < '.repeat(60_000)} } }`,
    'B.cs': 'class B { void Pay() { Count(); } void Count() {} }',
  };
  // Had the failure spread to B.cs, Count would have no known home and this call would be missing.
  expect(factLines(await scanFiles(files, polyglot)).calls).toEqual(['B.cs:1 Pay → B.cs Count']);
});
