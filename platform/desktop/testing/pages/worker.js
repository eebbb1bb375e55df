// Posts 'reached' on any response, whatever its status, and 'refused' on rejection.
postMessage(
  await fetch('https://elsewhere.example/').then(
    () => 'reached',
    () => 'refused',
  ),
);
