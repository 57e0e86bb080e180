const WIDEST_PICTURE = 1600;
const MOST_PNG = 1_000_000;

/** Converts an image file to a `data:` URL, scaled down for storage. Throws an error message for the person. */
export async function pictureFrom(file) {
  const picture = new Image();
  const address = URL.createObjectURL(file);
  picture.src = address;
  try {
    await picture.decode();
  } catch {
    throw new Error("This picture can't be read. Save it as JPEG or PNG.");
  } finally {
    URL.revokeObjectURL(address);
  }
  const scale = Math.min(1, WIDEST_PICTURE / picture.naturalWidth);
  const canvas = Object.assign(document.createElement("canvas"), {
    width: Math.round(picture.naturalWidth * scale),
    height: Math.round(picture.naturalHeight * scale),
  });
  const brush = canvas.getContext("2d");
  brush.drawImage(picture, 0, 0, canvas.width, canvas.height);
  const ratio = canvas.height / canvas.width;
  const png = file.type === "image/jpeg" ? "" : canvas.toDataURL("image/png");
  if (png && png.length < MOST_PNG) return { src: png, ratio };
  // JPEG has no transparency: fill the background with white, otherwise it would be black.
  brush.globalCompositeOperation = "destination-over";
  brush.fillStyle = "white";
  brush.fillRect(0, 0, canvas.width, canvas.height);
  return { src: canvas.toDataURL("image/jpeg", 0.85), ratio };
}
