// Reads the text in a picture line by line, with the text recognition of macOS. Tavlo compiles this on the user's Mac
// and calls it with the path of a picture. It prints the lines with their boxes as JSON, in pixels from the top left.
import AppKit
import Vision

guard CommandLine.arguments.count > 1 else { exit(1) }
guard let picture = NSImage(contentsOfFile: CommandLine.arguments[1]),
  let data = picture.tiffRepresentation,
  let bitmap = NSBitmapImageRep(data: data)?.cgImage
else { exit(2) }

let request = VNRecognizeTextRequest()
request.recognitionLevel = .accurate
// Language correction would change names, because they are in no dictionary.
request.usesLanguageCorrection = false
do {
  try VNImageRequestHandler(cgImage: bitmap, orientation: .up).perform([request])
} catch {
  exit(3)
}

let width = Double(bitmap.width)
let height = Double(bitmap.height)
let lines = (request.results ?? []).compactMap { line -> [String: Any]? in
  guard let best = line.topCandidates(1).first else { return nil }
  let box = line.boundingBox
  return [
    "text": best.string,
    "x": Double(box.minX) * width,
    "y": (1 - Double(box.maxY)) * height,
    "w": Double(box.width) * width,
    "h": Double(box.height) * height,
  ]
}
guard let json = try? JSONSerialization.data(withJSONObject: lines) else { exit(4) }
FileHandle.standardOutput.write(json)
