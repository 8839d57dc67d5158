/**
 * Light and lens. What is flat or round is met at once; only the bodies are felt for step by step, each inside its ball.
 * A scene gives: ZOOM, HAZE, LAMPS, SHADOWS (how many lamps cast them), BODIES, aim(), body(), build(), place(), look(),
 * lamp(), sky() and air().
 */

uniform vec2 size;
out vec4 pixel;

/** Where a ray enters and leaves the egg around a body. */
vec2 through(Ray ray, Body body) {
  vec3 from = (ray.from - body.at) / body.size, way = ray.way / body.size;
  float a = dot(way, way), b = dot(from, way), inside = b * b - a * (dot(from, from) - 1.);
  return inside < 0. ? vec2(FAR) : (vec2(-1, 1) * sqrt(inside) - b) / a;
}

void feel(inout Hit hit, Ray ray, int who) {
  vec2 way = through(ray, body(who));
  float t = max(way.x, .01), end = min(way.y, hit.t);
  for (int i = 0; i < 48 && t < end; i++) {
    vec2 scene = build(who, ray.from + ray.way * t);
    if (scene.x < .0012 * (1. + t * .3)) {
      hit = Hit(t, vec3(0), scene.y, who);
      return;
    }
    t += scene.x;
  }
}

vec3 normalAt(int who, vec3 p) {
  vec2 e = vec2(1, -1) * .003;
  return normalize(
    e.xyy * build(who, p + e.xyy).x + e.yyx * build(who, p + e.yyx).x + e.yxy * build(who, p + e.yxy).x + e.xxx * build(who, p + e.xxx).x);
}

Hit meet(Ray ray) {
  Hit hit = Hit(FAR, vec3(0), 0., -1);
  place(hit, ray);
  for (int i = 0; i < BODIES; i++) feel(hit, ray, i);
  if (hit.who >= 0) hit.n = normalAt(hit.who, ray.from + ray.way * hit.t);
  return hit;
}

/** 0 in the shadow of a body, 1 in the light, soft where one is near the way. */
float shadow(Ray ray, float end) {
  float open = 1.;
  for (int i = 0; i < BODIES; i++) {
    vec2 way = through(ray, body(i));
    float t = max(way.x, .04), last = min(way.y, end);
    for (int step = 0; step < 16 && t < last; step++) {
      float gap = build(i, ray.from + ray.way * t).x;
      open = min(open, 9. * gap / t);
      if (open < .01) return 0.;
      t += max(gap, .04);
    }
  }
  return open * open * (3. - 2. * open);
}

vec3 shade(vec3 p, Hit hit, Surface surface, bool isMirrored) {
  vec3 light = sky(normalize(hit.n + vec3(0, .6, 0))) * (.55 + .35 * hit.n.y);
  for (int i = 0; i < LAMPS; i++) {
    Lamp source = lamp(i);
    vec3 to = source.at - p;
    float far = length(to);
    // Skin and cloth let a little light around the edge.
    float diffuse = max(dot(hit.n, to) / far * .85 + .15, 0.);
    if (i < SHADOWS && !isMirrored && diffuse > 0.) diffuse *= shadow(Ray(p + hit.n * .01, to / far), far - .25);
    light += source.color * diffuse * exp(-HAZE * far) / (far * far + .05);
  }
  return surface.color * light + surface.glow;
}

/** The lamps' light in the haze between two points, which has an exact answer. */
vec3 haze(Ray ray, float end) {
  vec3 light = vec3(0);
  for (int i = 0; i < LAMPS; i++) {
    Lamp source = lamp(i);
    vec3 to = source.at - ray.from;
    float middle = dot(to, ray.way), off = max(length(to - ray.way * middle), .05);
    light += source.color * (atan(end - middle, off) + atan(middle, off)) / off * exp(-HAZE * max(middle, 0.));
  }
  return light * HAZE * .09;
}

vec3 see(Ray ray, Hit hit, inout Surface surface, bool isMirrored) {
  vec3 light = haze(ray, hit.t);
  if (hit.t >= FAR) return light + sky(ray.way);
  float clear = exp(-HAZE * hit.t);
  return light + clear * shade(ray.from + ray.way * hit.t, hit, surface, isMirrored) + (1. - clear) * sky(ray.way);
}

void main() {
  vec3 eye, target;
  aim(eye, target);
  vec3 forward = normalize(target - eye), side = normalize(cross(forward, vec3(0, 1, 0))), up = cross(side, forward);
  vec2 at = (2. * gl_FragCoord.xy - size) / size.y;
  Ray ray = Ray(eye, normalize(forward * ZOOM + side * at.x + up * at.y));
  Hit hit = meet(ray);
  Surface surface = matt(vec3(0));
  vec3 p = ray.from + ray.way * hit.t;
  if (hit.t < FAR) surface = look(hit.kind, p, hit.t, hit.n);
  vec3 light = see(ray, hit, surface, false) + air(ray, hit.t);
  float mirror = surface.shine * (.2 + .8 * pow(1. - max(dot(hit.n, -ray.way), 0.), 4.)) * exp(-HAZE * hit.t);
  if (mirror > .01) {
    Ray back = Ray(p + hit.n * .02, reflect(ray.way, hit.n));
    Hit image = meet(back);
    Surface seen = matt(vec3(0));
    if (image.t < FAR) seen = look(image.kind, back.from + back.way * image.t, image.t + hit.t * 2. + 12., image.n);
    light += mirror * see(back, image, seen, true);
  }
  pixel = vec4(light, 1);
}
