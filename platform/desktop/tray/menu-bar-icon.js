/**
 * The menu-bar icon of macOS, run by `osascript`, which every Mac has for its own processor. It takes and gives the same
 * lines of JSON as the helper program of Windows.
 *
 * `$` leads to the system's own classes. A method without arguments is called by its name alone.
 */
ObjC.import('AppKit');
ObjC.import('stdlib');

// The bridge does not know every constant by its name.
const NSApplicationActivationPolicyAccessory = 1;
const NSVariableStatusItemLength = -1;
const [NSImageOnly, NSImageLeft] = [1, 2];
const [NSUTF8StringEncoding, NSISOLatin1StringEncoding] = [4, 5];

ObjC.registerSubclass({
  name: 'TarrowindMenuBarIcon',
  methods: {
    'clicked:': { types: ['void', ['id']], implementation: (item) => say({ type: 'clicked', __id: Number(item.tag) }) },
    'heard:': { types: ['void', ['id']], implementation: (notification) => orEnd(() => hear(notification)) },
  },
});

const app = $.NSApplication.sharedApplication;
app.setActivationPolicy(NSApplicationActivationPolicyAccessory);
const receiver = $.TarrowindMenuBarIcon.alloc.init;
const statusItem = $.NSStatusBar.systemStatusBar.statusItemWithLength(NSVariableStatusItemLength);
const menuItems = new Map();

const input = $.NSFileHandle.fileHandleWithStandardInput;
const heard = $('NSFileHandleReadCompletionNotification');
$.NSNotificationCenter.defaultCenter.addObserverSelectorNameObject(receiver, 'heard:', heard, input);
let unfinishedLine = '';

input.readInBackgroundAndNotify;
say({ type: 'ready' });
app.run;

function say(message) {
  const line = $(`${JSON.stringify(message)}\n`).dataUsingEncoding(NSUTF8StringEncoding);
  $.NSFileHandle.fileHandleWithStandardOutput.writeData(line);
}

/** The app says that there is no icon once this has ended, but not while it runs on without one. */
function orEnd(work) {
  try {
    work();
  } catch (error) {
    console.log(`The menu-bar icon failed: ${error}`);
    $.exit(1);
  }
}

function hear(notification) {
  const data = notification.userInfo.objectForKey($('NSFileHandleNotificationDataItem'));
  // A character for each byte, since what is read may end in the middle of a longer one.
  const bytes = $.NSString.alloc.initWithDataEncoding(data, NSISOLatin1StringEncoding).js;
  // The app has ended.
  if (bytes === '') $.exit(0);
  const lines = (unfinishedLine + bytes).split('\n');
  unfinishedLine = lines.pop();
  for (const line of lines) obey(JSON.parse(decodeURIComponent(escape(line))));
  input.readInBackgroundAndNotify;
}

function obey(message) {
  if (message.type === 'exit') return $.exit(0);
  if (message.type === 'update-item') return changeItem(message.item);
  if (message.type === 'update-menu') return changeLook(message.menu);
  changeLook(message);
  statusItem.setMenu(menuOf(message.items));
}

function changeLook({ icon, title, tooltip }) {
  const { button } = statusItem;
  const png = $.NSData.alloc.initWithBase64EncodedStringOptions($(icon), 0);
  button.setImage($.NSImage.alloc.initWithData(png));
  button.setImagePosition(title ? NSImageLeft : NSImageOnly);
  button.setTitle($(title));
  button.setToolTip($(tooltip));
}

function menuOf(items) {
  const menu = $.NSMenu.alloc.init;
  menu.setAutoenablesItems(false);
  for (const item of items) menu.addItem(item.title === '<SEPARATOR>' ? $.NSMenuItem.separatorItem : menuItemOf(item));
  return menu;
}

function menuItemOf(item) {
  const menuItem = $.NSMenuItem.alloc.initWithTitleActionKeyEquivalent($(item.title), 'clicked:', $(''));
  menuItem.setTarget(receiver);
  menuItem.setTag(item.__id);
  if (item.items) menuItem.setSubmenu(menuOf(item.items));
  menuItems.set(item.__id, menuItem);
  changeItem(item);
  return menuItem;
}

function changeItem({ __id, title, enabled, checked }) {
  const menuItem = menuItems.get(__id);
  menuItem.setTitle($(title));
  menuItem.setEnabled(enabled);
  menuItem.setState(checked ? 1 : 0);
}
