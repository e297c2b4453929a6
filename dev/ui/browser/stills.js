/** The last picture of each session's page, kept over restarts. */
const opened = new Promise((resolve, reject) => {
  const request = indexedDB.open('quor:dev:stills', 1);
  request.onupgradeneeded = () => request.result.createObjectStore('stills');
  request.onsuccess = () => resolve(request.result);
  request.onerror = () => reject(request.error);
});

async function use(mode, act) {
  const store = (await opened).transaction('stills', mode).objectStore('stills');
  const request = act(store);
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}

export const readStill = (id) => use('readonly', (store) => store.get(id));
/** Without a picture the old one goes. */
export const keepStill = (id, picture) =>
  use('readwrite', (store) => (picture ? store.put(picture, id) : store.delete(id)));
